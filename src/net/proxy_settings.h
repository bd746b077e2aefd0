#pragma once

#include "core/text/text.h"

namespace KL
{
class httpRequest;
}

// The settings of the HTTP proxy.
struct XProxySettings {
    bool use = false;
    XStr host;
    uint32_t port = 0;
    XStr user;
    XStr password;

    // Loads the user's settings. The credential store is accessed only if the proxy is enabled and has a user
    // name.
    static XProxySettings Load();

    std::string URL() const;   // with user name and password; empty if no proxy is used
    // Returns the hosts that are accessed directly: for the system's proxy, those in the environment variable
    // no_proxy.
    std::string Exceptions() const;
    void ApplyTo(KL::httpRequest &request) const;
};

// Reads the address and port of a proxy as users type or paste them: "proxy.example" and "3128", or
// "http://127.0.0.1:3128/". Returns false if they don't name an HTTP proxy.
[[nodiscard]] bool ReadProxyAddress(std::wstring_view address, std::wstring_view port, XProxySettings &proxy);

// Reads https_proxy or http_proxy, as a suggestion for the settings panels. User name and password stay
// empty.
XProxySettings GetSystemProxySettings();

// Returns the password from the credential store. A plain-text password in an old settings file is moved
// there.
XStr LoadProxyPassword();
// If this returns false, the password was not stored. It is used until the process ends, and the caller must
// inform the user.
[[nodiscard]] bool SaveProxyPassword(std::wstring_view password);
