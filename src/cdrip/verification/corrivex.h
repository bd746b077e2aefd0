#pragma once

#include "tags/cd_toc.h"

#include <optional>

// The client of Corrivex, a database with the checksums of other people's rips. "Verification" and "CV" in
// names mean this database, too. All functions take the STMetaCDTOCs::CDTocCDExtraLBA of a disc, in which a
// trailing data track begins at the end of the audio. They count audio tracks from 1.

XStr GetCorrivexServer();   // the base URL; empty, which is the default, when there is no server
// Downloads a file below "/corrivex/". Returns the HTTP status: 200 if it is complete, 0 without a response.
unsigned FetchFromCorrivex(const XStr &path, int64_t byteLimit, int32_t timeoutMs, XMem &body);
// The timeout for the next request. It is shorter after one that timed out, because rips wait for the answer.
// They still ask: the server may respond again, and without it, the faults of a rip can stay unnoticed.
int32_t CorrivexTimeoutMs();
bool IsFileYoungerThan(const XStr &path, int days);   // for cached copies of such files

struct VerificationDiscIds {
    uint8_t TrackCount = 0;
    uint32_t Ids[3] = {};

    bool operator==(const VerificationDiscIds &) const = default;
};
VerificationDiscIds ComputeDiscIds(const TOC &toc);
XStr GetVerificationRecordName(const TOC &toc);
// Returns the text of the tag field "CorrivexDiscID". The number is that on the disc.
XStr MakeVerifiedTrackId(const TOC &toc, int32_t trackNumber);
XStr VerificationRecordCachePath(const TOC &toc);
uint32_t LastCorrivexDiscId();   // the third identifier of the disc that was looked up last

struct VerificationRecordEntry {
    uint8_t Confidence = 0;
    uint32_t Checksum = 0;
    uint32_t Frame450Checksum = 0;
};

// The record of a disc in the database: an entry for each track of each pressing.
struct VerificationRecord {
    enum class Status { Found, NoConnection, NotInDatabase, Failed };
    struct Pressing {
        VerificationDiscIds Ids;
        std::vector<VerificationRecordEntry> Tracks;
    };

    Status Result = Status::NoConnection;
    VerificationDiscIds Ids;
    std::vector<Pressing> Pressings;   // may include discs with other identifiers

    bool IsAnswer() const { return Result == Status::Found || Result == Status::NotInDatabase; }
};

// Loads the record from the cache or the server. Blocks; aborting the thread throws user_abort.
VerificationRecord LoadDiscRecord(const TOC &toc);
std::optional<bool> CheckDiscInVerificationDatabase(const TOC &toc);   // no value when the lookup failed

struct VerificationMatch {
    int32_t Confidence = 0;   // as in RipResult, but never 0
    uint32_t Checksum = 0;    // the matching checksum, or the first one of the database
};
VerificationMatch LookupVerificationConfidence(const VerificationRecord &record, int track,
                                               uint32_t checksum);

// Appends the checksums of a rip, one entry for each audio track, to "CorrivexUpload.bin". Does nothing when
// the offset of the drive is not configured, because the checksums depend on it. The file is kept for
// submitting the results, for which the service has published no protocol yet.
void RecordVerificationResults(const TOC &toc, const std::vector<VerificationRecordEntry> &tracks,
                               std::wstring_view driveName);
