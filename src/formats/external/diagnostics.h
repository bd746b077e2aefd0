#pragma once

#include "core/text/string_list.h"

#include <utility>

// Parses what ffmpeg writes to standard error: the description of its input, and warnings and errors while it
// decodes.
class ffmpegInputParser
{
public:
    struct Stream {
        int64_t number = 0;
        XStr type;             // "Audio"
        XStr codec;            // "flac"
        XStrList parameters;   // "48000 Hz", "stereo", "s32 (24 bit)"
    };

    void parse(const XStr &line);
    const Stream *decodedStream() const;   // the audio stream that ffmpeg decodes, or null
    bool isLossless() const;
    bool hasFilm() const;   // covers are video streams, too
    bool hasFurtherAudio() const;
    bool hasAttachments() const;   // other than covers
    void forgetComplaints();

    std::vector<std::pair<XStr, XStr>> metadata;   // of the container
    int64_t durationMs = 0;                        // with the time before the first packet
    bool isDurationEstimated = false;              // the file does not state it
    int64_t startMs = 0;
    int32_t bitRate = 0;
    std::vector<Stream> streams;
    int64_t chapterCount = 0;
    XStrList complaints;          // the latest warnings and errors
    bool hasDamage = false;       // one of them reported a damaged frame, other than a truncated last one
    bool changesFormat = false;   // the sample rate or the number of channels
    XStr transferFailure;         // ffmpeg's exit status does not show such failures

private:
    enum class Section { Start, Input, Metadata, Streams, Decoding };

    void parseInputLine(const XStr &line);
    void parseMetadata(const XStr &line);
    void parseDuration(const XStr &line);
    void parseStream(const XStr &line);
    void parseDecodingLine(const XStr &line);
    void parseFrame(const XStr &line);
    bool isAboutTruncatedPacket(const XStr &line);
    void addComplaint(const XStr &line);

    Section section_ = Section::Start;
    int64_t decodedNumber_ = -1;
    std::pair<int64_t, int64_t> frameFormat_;   // the number of channels and the sample rate
    bool isPacketTruncated_ = false;            // the last packet, at the end of the file
    XStrList truncatedPacketErrors_;            // messages that are ignored, since that packet causes them
};
