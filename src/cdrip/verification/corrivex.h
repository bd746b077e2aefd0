#pragma once

#include "tags/cd_toc.h"

#include <optional>

// The client of Corrivex, which knows the checksums of other people's rips. Every table of contents here is a
// disc's CDTocCDExtraLBA, and tracks are counted from 1 among its audio tracks.

XStr GetCorrivexServer();   // the base URL; empty, the default, when there is none
// Gets a file below "/corrivex/". Returns the HTTP status: 200 when it came whole, 0 without an answer.
unsigned FetchFromCorrivex(const XStr &path, int64_t byteLimit, int32_t timeoutMs, XMem &body);
bool IsFileYoungerThan(const XStr &path, int days);   // for the copies of such files

struct VerificationDiscIds {
    uint8_t TrackCount = 0;
    uint32_t Ids[3] = {};

    bool operator==(const VerificationDiscIds &) const = default;
};
VerificationDiscIds ComputeDiscIds(const TOC &toc);
XStr GetVerificationRecordName(const TOC &toc);
XStr VerificationRecordCachePath(const TOC &toc);
uint32_t LastVerifiedDiscId();   // the third identifier of the disc last looked up

struct VerificationRecordEntry {
    uint8_t Confidence = 0;
    uint32_t Checksum = 0;
    uint32_t Frame450Checksum = 0;
};

// What the database holds about a disc: an entry for each track of each pressing.
struct VerificationRecord {
    enum class Status { Found, NoConnection, NotInDatabase, Failed };
    struct Pressing {
        VerificationDiscIds Ids;
        std::vector<VerificationRecordEntry> Tracks;
    };

    Status Result = Status::NoConnection;
    VerificationDiscIds Ids;
    std::vector<Pressing> Pressings;   // also those with other identifiers
};

// From the cache, or else from the server. Blocks; an abort of the thread ends it with user_abort.
VerificationRecord LoadDiscRecord(const TOC &toc);
std::optional<bool> CheckDiscInVerificationDatabase(const TOC &toc);   // nothing when the lookup failed

struct VerificationMatch {
    int32_t Confidence = 0;   // as in RipResult, but never 0
    uint32_t Checksum = 0;    // the one that matched, or else the first of the database
};
VerificationMatch LookupVerificationConfidence(const VerificationRecord &record, int track,
                                               uint32_t checksum);

// Appends the checksums of a rip, one entry for each audio track, to "CorrivexUpload.bin". Only rips with a
// configured offset count.
void RecordVerificationResults(const TOC &toc, const std::vector<VerificationRecordEntry> &tracks,
                               std::wstring_view driveName);
