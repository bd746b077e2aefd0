#pragma once

#include "core/json.h"
#include "core/memory.h"

// Requests to online services. The size of a response and the total duration of a request are
// limited. All functions throw KL::network_error with a message for the user, and KL::user_abort
// when the thread is aborted.

// Times in seconds. Only tests change them, and only while no request is running.
struct ServiceTiming {
    double RequestLimit = 15;
    double MusicBrainzInterval = 1;
    double RetryDelay = 2;
};
inline ServiceTiming serviceTiming;

enum class Service { MusicBrainz, CoverArt, Discogs, ITunes };
std::string ServiceURL(Service service);   // from the settings, without a trailing slash
std::string ServiceContact();              // the mail address of the program's distributor, not of the user
std::string EscapeURLPart(std::wstring_view text);

// These return nothing for status 404.
std::optional<XMem> DownloadResponse(const std::string &url);
std::optional<XMem> DownloadFile(const std::string &url);      // with the higher size limit of pictures
std::optional<XMem> DownloadPicture(const std::string &url);   // throws when the file can't be decoded
XJSON::Object DownloadJSON(const std::string &url);            // empty for 404
// Sends at most one request per second in the whole process, and repeats a request if the server is busy.
XJSON::Object QueryMusicBrainz(const std::string &pathAndQuery);
