#pragma once

#include "audio/wave_format.h"
#include "tags/qx_tag.h"

// What a media file tells about itself: its audio, its tags, its properties. Read once, through the decoder
// of its format; what can't be read stays empty.
class QXMediaFileInfo
{
public:
    STQxAudioInfo AudioInfo;
    QXTag IDTags;
    QXTag MediaProps;
    XStr formatName;   // as people call it
    XFileName url;
    uint64_t lastModified = 0;   // FILETIME ticks
    bool IDTagsReadOnly = false;

    static QXMediaFileInfo infoForFile(const XStr &path);
    // Without pictures and what else only programs read.
    static QXMediaFileInfo readLiteInfoFromFile(const XStr &path);
    // Of a track on an audio CD, whose frames are 1/75 of a second.
    static QXMediaFileInfo cddaInfoWithLengthFrames(int64_t frames, const NTag &tags = {});

    int64_t lengthMS() const { return AudioInfo.Lengthmsec; }
    int32_t bitRate() const { return (AudioInfo.bps + 500) / 1000; }   // kilobits per second
    // The groups that the file belongs to when files are sorted by a field.
    std::set<XStr> metaFilterValues(const XStr &field) const;

private:
    void readAudioInfo();
};
