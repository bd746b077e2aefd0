#pragma once

#include "core/text/string_list.h"

#include <utility>

// What ffmpeg says on its standard error about its input, and what it complains of while it decodes.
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
    const Stream *decodedStream() const;   // the one that ffmpeg chose; null when it named none
    bool isLossless() const;
    void forgetComplaints();

    std::vector<std::pair<XStr, XStr>> metadata;   // of the container
    int64_t durationMs = 0;                        // with the time before the first packet
    int64_t startMs = 0;
    int32_t bitRate = 0;
    std::vector<Stream> streams;
    XStrList complaints;      // the last ones
    bool hasDamage = false;   // one of them was about a frame inside the file
    XStr transferFailure;     // after which ffmpeg still ends as if the stream had

private:
    enum class Section { Start, Input, Metadata, Streams, Decoding };

    void parseInputLine(const XStr &line);
    void parseMetadata(const XStr &line);
    void parseDuration(const XStr &line);
    void parseStream(const XStr &line);
    void parseDecodingLine(const XStr &line);
    bool isAboutCutPacket(const XStr &line);
    void addComplaint(const XStr &line);

    Section section_ = Section::Start;
    int64_t decodedNumber_ = -1;
    bool isPacketCut_ = false;   // the last one, where the file ends
    XStrList cutPacketErrors_;
};
