/*
 * Fetches JSON and files from online services over HTTP, with limits on size and total duration.
 * The public download functions all end in Download, which turns the client's result into a body,
 * an empty optional for status 404, or an exception. QueryMusicBrainz puts a wait shared by all
 * threads in front of that and repeats the request when the server answers 503.
 */
#include "metadata/web_service.h"

#include "core/application.h"
#include "core/settings/settings.h"
#include "core/text/web_text.h"
#include "core/threads/waits.h"
#include "images/image.h"
#include "net/http/clients.h"

#include <mutex>

namespace
{

constexpr int64_t MaxResponseSize = 8'000'000, MaxPictureSize = 20'000'000;

// A type of its own, so that QueryMusicBrainz can repeat after a 503 and let other network errors
// pass.
VELLUMSONG_EXCEPTION(service_unavailable, KL::network_error, "the server is busy (503)");

// Limits the total duration of a request. The timeout of the HTTP client applies to each wait, so that a
// server that sends a few bytes at a time could keep a request alive forever.
class RequestLimit : public XNetThrottle
{
public:
    bool IsOver() const { return watch_.elapsed() > serviceTiming.RequestLimit; }

private:
    bool Pause() override { return !IsOver(); }

    const KL::stopwatch watch_;
};

std::optional<XMem> Download(const std::string &url, int64_t byteLimit)
{
    RequestLimit limit;
    XHttpDownloader client;
    client.throttle = &limit;
    client.userAgent = L"Vellumsong/" + GetAppVersion() + L" ( " + XStr::FromUTF8(ServiceContact()) + L" )";
    client.byteLimit = byteLimit;
    // The limit is in seconds and the client takes milliseconds: the default of 15 becomes 15000.
    client.timeoutMs = static_cast<int32_t>(serviceTiming.RequestLimit * 1000);
    XMem body;
    if (client.Get(url, body)) {
        // A body that was cut off is refused although Get succeeded, or callers would go on with
        // part of a file.
        if (client.truncated)
            throw KL::network_error("the answer is too large");
        return body;
    }
    // Checked before the other causes, so that an abort by the user is not reported as a network
    // failure.
    KL::checkAbort();
    if (limit.IsOver())
        throw KL::network_error_timeout();
    if (client.statusCode == 404)
        return std::nullopt;
    if (client.statusCode == 503)
        throw service_unavailable();
    throw KL::network_error(client.failure.ToUTF8());
}

// Waits until the next request is allowed. A request that is aborted while it waits does not count.
void WaitForMusicBrainzTurn()
{
    // Static, so that all threads share one lock and one clock.
    static std::mutex mutex;
    static std::optional<KL::stopwatch> sinceLast;
    for (;;) {
        std::unique_lock lock(mutex);
        // The first request finds no clock and may go at once. Later, with an interval of 1 and
        // 0.3 seconds elapsed, 0.7 are left.
        const double left = sinceLast ? serviceTiming.MusicBrainzInterval - sinceLast->elapsed() : 0;
        if (left <= 0) {
            // Restarting the clock under the lock takes the turn. Of several threads that wake up
            // together, one gets here and the others compute a new wait.
            sinceLast.emplace();
            return;
        }
        // Nobody may sleep with the lock held: other threads would block on the mutex, where an
        // abort can't reach them.
        lock.unlock();
        KL::abortableSleep(left);
    }
}

}   // namespace

std::string ServiceURL(Service service)
{
    // The enum value is the index, so the entries must stay in the order of Service.
    constexpr std::pair<const wchar_t *, const wchar_t *> settingsAndDefaults[] = {
        {L"MusicBrainzServer", L"https://musicbrainz.org"},
        {L"CoverArtServer", L"https://coverartarchive.org"},
        {L"DiscogsServer", L"https://api.discogs.com"},
        {L"ITunesServer", L"https://itunes.apple.com"},
    };
    const auto &[setting, standard] = settingsAndDefaults[static_cast<int>(service)];
    XStr url = XRegistry::GetString(setting);
    // A setting of just "/" becomes empty here and gives the default too.
    url.TrimRightChar(L'/');
    return (url.IsEmpty() ? XStr(standard) : url).ToUTF8();
}

std::string ServiceContact()
{
    return VELLUMSONG_CONTACT;
}

std::string EscapeURLPart(std::wstring_view text)
{
    return KL::percentEncode(XStr(text).ToUTF8(), "-_");
}

std::optional<XMem> DownloadResponse(const std::string &url)
{
    return Download(url, MaxResponseSize);
}

std::optional<XMem> DownloadFile(const std::string &url)
{
    return Download(url, MaxPictureSize);
}

std::optional<XMem> DownloadPicture(const std::string &url)
{
    std::optional<XMem> bytes = DownloadFile(url);
    // The picture is decoded only as a check. The caller gets the bytes as they were received.
    if (bytes && !XRaster(*bytes).IsValid())
        throw KL::network_error("the answer is not a picture");
    return bytes;
}

XJSON::Object DownloadJSON(const std::string &url)
{
    const std::optional<XMem> bytes = DownloadResponse(url);
    if (!bytes)
        return {};
    auto root = XJSON::Parse(XStr::FromUTF8({reinterpret_cast<const char *>(bytes->data()), bytes->size()}));
    // Valid JSON with an array or a plain value at the top is refused too, since MakeObject needs
    // an object.
    if (!root || root->GetType() != XJSON::Type::Object)
        throw KL::network_error("the answer cannot be read");
    return std::move(root->MakeObject());
}

XJSON::Object QueryMusicBrainz(const std::string &pathAndQuery)
{
    // Makes three attempts at most, with 2, 1 and 0 repeats left. The third 503 goes to the
    // caller.
    for (int repeatsLeft = 2;; --repeatsLeft) {
        // Repeats must wait for their turn as well, as they count towards the request rate.
        WaitForMusicBrainzTurn();
        try {
            return DownloadJSON(ServiceURL(Service::MusicBrainz) + "/ws/2/" + pathAndQuery);
        } catch (const service_unavailable &) {
            if (repeatsLeft == 0)
                throw;
        }
        KL::abortableSleep(serviceTiming.RetryDelay);
    }
}
