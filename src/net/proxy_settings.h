#pragma once

#include "core/text/text.h"

namespace KL
{
class httpRequest;
}

// The HTTP proxy through which requests go.
struct XProxySettings {
    bool use = false;
    XStr host;
    uint32_t port = 0;   // 0: none given
    XStr user;
    XStr password;

    // As the user has set it. The credential store is asked only when the proxy is on and has a user name.
    static XProxySettings Load();

    std::string URL() const;   // with user and password; empty when no proxy is used
    // The hosts that are reached directly: where it is the system's proxy, the system's no_proxy.
    std::string Exceptions() const;
    void ApplyTo(KL::httpRequest &request) const;
};

// From https_proxy or http_proxy, for the settings panels to offer. User and password stay empty.
XProxySettings GetSystemProxySettings();

// The password in the credential store. One that an old settings file holds in the clear is moved there.
XStr LoadProxyPassword();
// False when it was not stored: the user has to be told.
[[nodiscard]] bool SaveProxyPassword(std::wstring_view password);
