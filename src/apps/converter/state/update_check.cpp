/*
 * Tells a caller about a newer release, and remembers the received version so that calls within a
 * day need no request. The request runs in the background, while storing and comparing happen on
 * the main thread.
 */
#include "apps/converter/state/update_check.h"

#include "core/application.h"
#include "core/clock.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "net/updates.h"
#include "ui/models/main_thread.h"

namespace
{

constexpr uint64_t DayMs = 86'400'000;

// Use these on the main thread only.
XStr newestVersion;
uint64_t receivedAtMs = 0;

}   // namespace

void checkForUpdate(QObject *receiver, std::function<void(const XStr &)> available)
{
    if (XRegistry::GetDWORD(L"NoCheckUpdates") || !QXGlobalOptions::allowInternetAccess())
        return;
    const auto report = [available = std::move(available)] {
        if (!newestVersion.IsEmpty() &&
            NormaliseVersionString(newestVersion) != NormaliseVersionString(GetAppVersion()))
            available(newestVersion);
    };
    if (GetTimeMs64() - receivedAtMs < DayMs)
        return report();
    runInBackground([report, toReceiver = MainThreadPoster(receiver)] {
        // A failed request leaves receivedAtMs as it was, so the next call tries again instead of
        // waiting for a day.
        if (const std::optional<XStr> version = FetchLatestVersion()) {
            RunOnMainThreadAsync([version] {
                newestVersion = *version;
                receivedAtMs = GetTimeMs64();
            });
            toReceiver(report);
        }
    });
}

XStr NormaliseVersionString(XStr version)
{
    version.Replace(L".", L"-");
    version.Replace(L"Release ", L"");
    if (version.StartsWith(L"r", true))
        version.DeleteChar(1);
    // "Release 1.2" arrives here as "1-2". The first part stays as it is and later ones get two
    // digits, which gives "1-02".
    XStrList parts;
    for (const XStr &part : XStrList(version, L"-"))
        parts.Add(XStr::Printf(parts.IsEmpty() ? L"%lld" : L"%02lld", part.ToInt64()));
    return parts.Join(L"-");
}
