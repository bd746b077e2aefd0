#pragma once

#include "engine/bases/tags_around.h"

// The choices of "Tag Creation" and "ID3v2 Text Encoding" until the user's are stored.
constexpr uint32_t InitialTagCreation = 3;     // ID3v2
constexpr uint32_t InitialID3v2Encoding = 1;   // UTF-16

// Adds the user's settings for the meaning of the frames TPE2 and TIT1, unless the caller has set them.
ID3v2OptionOverrides WithMP3Settings(ID3v2OptionOverrides overrides);

// Writes the tags of an MP3 file by the user's settings.
class MP3Tags : public TagsAround
{
public:
    MP3Tags(XFile &file, const ID3v2OptionOverrides &overrides);

    // Changes the kinds of tags that the file has. If it has none, or only an ID3v1 tag that can't hold the
    // fields, the settings choose the kinds. A picture is written to an ID3v2 tag even if the file has only
    // an APE tag, unless the settings prefer these.
    void Change(const NTag &tags, const XStrList &removed);

private:
    bool FitsID3v1(const NTag &tags) const;

    bool writesID3v10_ = false;
};
