/*
 * Finds out which kinds of tags a raw AAC file has, chooses further ones if needed, and writes all
 * of them in one change.
 */
#include "formats/m4a/raw_aac_tags.h"

#include "engine/bases/module_option.h"
#include "engine/bases/tags_around.h"

void ChangeRawAACTags(XFile &file, const NTag &tags, const XStrList &removed)
{
    enum TagDefault : uint32_t { OnlyApe, OnlyID3v1, OnlyID3v2 };
    const uint32_t wanted = ChosenOption(L"Tagging\\aacTagDefault");
    TagsAround stored(file);
    if (ChosenOption(L"Tagging\\aacID3v2UnicodeEncode"))
        stored.ID3v2.SetOption(L"ID3v2EncodeUni");

    TagsAround::Kinds kinds = stored.Present();
    // ID3v1 truncates texts and has no ReplayGain fields, so another kind is added to it.
    if (!kinds.Ape && !kinds.ID3v2) {
        // A setting other than the two ID3 values leads to APE. OnlyID3v1 together with ReplayGain
        // values gives both ID3v1 and ID3v2.
        kinds.Ape = wanted != OnlyID3v1 && wanted != OnlyID3v2;
        kinds.ID3v2 = wanted == OnlyID3v2 || (wanted == OnlyID3v1 && HasReplayGain(tags));
        kinds.ID3v1 |= wanted == OnlyID3v1;
    }
    stored.Change(kinds, tags, removed);
}
