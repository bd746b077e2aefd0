#pragma once

#include "audio/wave_format.h"
#include "tags/qx_tag.h"

// The audio format, tags and properties of a media file, read once by the decoder of its format. What can't
// be read stays empty.
class QXMediaFileInfo
{
public:
    STQxAudioInfo AudioInfo;
    QXTag IDTags;
    QXTag MediaProps;
    XStr formatName;   // as shown to users
    XFileName url;
    int64_t pictureSize = 0;       // in bytes, also if the pictures have been removed from the tags
    uint64_t lastModified = 0;     // FILETIME ticks
    bool IDTagsReadOnly = false;   // always false for the objects that this class creates

    static QXMediaFileInfo infoForFile(const XStr &path);
    // Without pictures and other binary fields.
    static QXMediaFileInfo readLiteInfoFromFile(const XStr &path);
    // Reads the tags of an output. Some formats can't tell a name with a slash from two names, so the source
    // decides.
    static QXMediaFileInfo readLiteInfoFromOutput(const XStr &output, const XStr &source);
    // For a track of an audio CD; a frame is 1/75 of a second.
    static QXMediaFileInfo cddaInfoWithLengthFrames(int64_t frames, const NTag &tags = {});

    // Returns false if the file has changed since it was read.
    bool isCurrent() const;
    int64_t fileSize() const { return stamp_.first; }   // with the tags, unlike AudioInfo.FileSize
    int64_t lengthMS() const { return AudioInfo.Lengthmsec; }
    int32_t bitRate() const { return (AudioInfo.bps + 500) / 1000; }   // kilobits per second
    // The groups that the file belongs to when files are sorted by a field.
    std::set<XStr> metaFilterValues(const XStr &field) const;

private:
    using Stamp = std::pair<int64_t, int64_t>;   // size, and time modified in nanoseconds
    static Stamp stampOf(const XStr &path);
    void readAudioInfo();

    Stamp stamp_;
};
