#pragma once

#include "core/json.h"
#include "core/memory.h"

// Requests to the online services. Each is limited in size and in its whole duration. They throw
// KL::network_error with a reason for the user, and KL::user_abort when the thread is aborted.

// In seconds. Only tests change them, and only while no request runs.
struct ServiceTiming {
    double RequestLimit = 15;
    double MusicBrainzInterval = 1;
    double RetryDelay = 2;
};
inline ServiceTiming serviceTiming;

enum class Service { MusicBrainz, CoverArt, Discogs, ITunes };
std::string ServiceURL(Service service);   // from the settings; without a slash at its end
std::string ServiceContact();              // a mail address of the program's distributor, never the user's
std::string EscapeURLPart(std::wstring_view text);

// These answer nothing for the status 404.
std::optional<XMem> DownloadAnswer(const std::string &url);
std::optional<XMem> DownloadFile(const std::string &url);      // with the larger limit of pictures
std::optional<XMem> DownloadPicture(const std::string &url);   // throws when the bytes do not decode
XJSON::Object DownloadJSON(const std::string &url);            // empty for 404
// Keeps to one request a second for the whole process, and repeats one that the server is too busy for.
XJSON::Object QueryMusicBrainz(const std::string &pathAndQuery);
