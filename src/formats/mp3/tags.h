#pragma once

#include "engine/bases/tags_around.h"

// What the frames TPE2 and TIT1 mean, for reading and writing: as the user chose, where the caller did not
// say.
ID3v2OptionOverrides WithMP3Settings(ID3v2OptionOverrides overrides);

// The tags of an MP3 file, set up as the user's settings want them.
class MP3Tags : public TagsAround
{
public:
    MP3Tags(XFile &file, const ID3v2OptionOverrides &overrides);

    // In the kinds that the file has; in those that the settings name when it has none.
    void Change(const NTag &tags, const XStrList &removed);

private:
    bool CanHold(const NTag &tags) const;   // ID3v1 can

    bool writesID3v10_ = false;
};
