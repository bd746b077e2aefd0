#pragma once

#include "tags/ape/apev2.h"
#include "tags/id3/id3v1.h"
#include "tags/id3/id3v2.h"

// What the frames TPE2 and TIT1 mean, for reading and writing: as the user chose, where the caller did not
// say.
ID3v2OptionOverrides WithMP3Settings(ID3v2OptionOverrides overrides);

// The three kinds of tags that an MP3 file may have, set up as the user's settings want them.
struct MP3Tags {
    MP3Tags(const XFile &file, const ID3v2OptionOverrides &overrides);

    TagAPEv2 Ape;
    TagID3v2 ID3v2;
    TagID3v1 ID3v1;

    // Into the kinds that the file has; into those that the settings name when it has none.
    bool Merge(const NTag &tags);
    bool Remove(const XStrList &names);   // without names, all

private:
    bool CanHold(const NTag &tags) const;   // ID3v1 can

    bool writesID3v10_ = false;
};
