/*
 * Lets network tests make requests in one call and compare the outcome as text, with failures
 * turned into strings instead of exceptions. Tests that need a proxy store its settings first,
 * because a request reads them.
 */
#pragma once

#include "net/http/request.h"
#include "support/http_server.h"
#include "support/settings_folder.h"

#include <gmock/gmock.h>

inline std::string TextOf(const XMem &bytes)
{
    return {bytes.begin(), bytes.end()};
}

// Returns the body, or "!" and the error message.
inline std::string Fetch(KL::httpRequest &request, const std::string &url, const std::string &method = "GET")
{
    try {
        request.open(url, method);
        return TextOf(KL::readAll(request, SIZE_MAX));
    } catch (const std::exception &error) {
        return std::string("!") + error.what();
    }
}

inline std::string Fetch(const std::string &url)
{
    KL::httpRequest request;
    return Fetch(request, url);
}

// Extra headers follow the Location line directly, so each must bring its own \r\n.
inline HttpServerReply Redirect(const std::string &location, const std::string &headers = {})
{
    return HttpReply(302, "", "Location: " + location + "\r\n" + headers);
}

// Writes to the current settings, so call it where a SettingsFolder is alive, as in a NetTest.
inline void UseProxy(int port, const wchar_t *user = L"")
{
    XRegistry::SetDWORD(1, L"CD-Proxy");
    XRegistry::SetString(L"127.0.0.1", L"CD-CDDBProxyServer");
    XRegistry::SetString(XStr::FromInt64(port), L"CD-CDDBProxyPort");
    XRegistry::SetString(user, L"CD-CDDBProxyUser");
}

// Every request reads the settings, so that each test needs its own.
class NetTest : public testing::Test
{
protected:
    SettingsFolder folder;
};
