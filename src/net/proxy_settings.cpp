/*
 * Loads the proxy settings from the registry and hands them to HTTP requests as a URL with a list
 * of exceptions. Typed addresses and those from environment variables pass through the same URL
 * parser, and only the scheme http is accepted. The password is kept apart, in the credential
 * store or, if that fails, in a variable guarded by a mutex.
 */
#include "net/proxy_settings.h"

#include "core/files/paths.h"
#include "core/settings/credentials.h"
#include "core/settings/settings.h"
#include "net/http/request.h"

#include <cstdlib>
#include <mutex>

constexpr const wchar_t *PasswordName = L"CD-CDDBProxyPass";
static std::mutex unstoredMutex;   // guards unstoredPassword
static XStr unstoredPassword;      // the last one, if the credential store didn't take it

// Returns the first variable that is set and not empty, so the order of the names is their
// priority.
static std::string FirstVariable(std::initializer_list<const char *> names)
{
    for (const char *name : names)
        if (const char *const value = getenv(name); value && *value)
            return value;
    return {};
}

XProxySettings XProxySettings::Load()
{
    XProxySettings proxy;
    proxy.use = XRegistry::GetDWORD(L"CD-Proxy") != 0;
    const XStr address = XRegistry::GetString(L"CD-CDDBProxyServer");
    if (!ReadProxyAddress(address, XRegistry::GetString(L"CD-CDDBProxyPort"), proxy))
        proxy.host = address;   // connections then fail with an error that names it
    proxy.user = XRegistry::GetString(L"CD-CDDBProxyUser");
    if (proxy.use && !proxy.user.IsEmpty())
        proxy.password = LoadProxyPassword();
    return proxy;
}

std::string XProxySettings::URL() const
{
    if (!use)
        return {};
    return KL::buildURL(
        {"http", user.ToUTF8(), password.ToUTF8(), host.ToUTF8(), port ? std::to_string(port) : "", ""});
}

std::string XProxySettings::Exceptions() const
{
    const XProxySettings system = GetSystemProxySettings();
    const bool isOfSystem = use && system.use && system.host.Equals(host, true) && system.port == port;
    return isOfSystem ? FirstVariable({"no_proxy", "NO_PROXY"}) : "";
}

void XProxySettings::ApplyTo(KL::httpRequest &request) const
{
    request.setProxyURL(URL(), Exceptions());
}

// Changes proxy only after every check has passed, so Load() can still fill in the raw address
// after a failure.
bool ReadProxyAddress(std::wstring_view address, std::wstring_view port, XProxySettings &proxy)
{
    constexpr int64_t maxPort = 65535;
    XStr typedAddress = address, typedPort = port;
    typedAddress.Trim();
    typedPort.Trim();
    KL::urlParts url;
    if (!KL::parseURL(url, typedAddress.ToUTF8(), "http") || url.scheme != "http" || !url.user.empty() ||
        url.path != "/")
        return false;
    typedAddress = RemoveTrailingSlashes(typedAddress);
    if (typedAddress.EndsWith(
            XStr::FromUTF8(":" + url.port)))   // url.port is the default one if it is missing
        typedPort = XStr::FromUTF8(url.port);
    const int64_t number = typedPort.IsEmpty() ? KL::defaultPort("http") : typedPort.ToInt64();
    // Converting the number back rejects other spellings: "080" would come back as "80".
    if (number < 1 || number > maxPort || (!typedPort.IsEmpty() && XStr::FromInt64(number) != typedPort))
        return false;
    proxy.host = XStr::FromUTF8(url.host);
    proxy.port = static_cast<uint32_t>(number);
    return true;
}

XProxySettings GetSystemProxySettings()
{
    XProxySettings proxy;
    KL::urlParts url;
    if (KL::parseURL(url, FirstVariable({"https_proxy", "HTTPS_PROXY", "http_proxy", "HTTP_PROXY"}),
                     "http") &&
        url.scheme == "http") {
        proxy.use = true;
        proxy.host = XStr::FromUTF8(url.host);
        proxy.port = static_cast<uint32_t>(XStr::FromUTF8(url.port).ToInt64());
    }
    return proxy;
}

// Tries the unstored password first, as it is the latest one, then the plain text and last the
// credential store.
XStr LoadProxyPassword()
{
    if (const std::lock_guard lock(unstoredMutex); !unstoredPassword.IsEmpty())
        return unstoredPassword;
    const XStr inTheClear = XRegistry::GetString(PasswordName);
    if (inTheClear.IsEmpty())
        return ReadCredential(PasswordName);
    // The plain text is deleted only after the credential store took the password, so a failure
    // loses nothing.
    if (WriteCredential(PasswordName, inTheClear))
        (void)XRegistry::DeleteValue(PasswordName);   // tried again the next time
    return inTheClear;
}

bool SaveProxyPassword(std::wstring_view password)
{
    // The plain text must go first, because LoadProxyPassword() prefers it to the credential store
    // and would return the old password.
    const bool isStored = (!XRegistry::ValueExists(PasswordName) || XRegistry::DeleteValue(PasswordName)) &&
                          WriteCredential(PasswordName, password);
    const std::lock_guard lock(unstoredMutex);
    unstoredPassword = isStored ? L"" : password;
    return isStored;
}
