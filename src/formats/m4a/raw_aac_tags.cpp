#include "formats/m4a/raw_aac_tags.h"

#include "core/files/read_errors.h"
#include "engine/bases/module_option.h"
#include "tags/ape/apev2.h"
#include "tags/id3/id3v1.h"
#include "tags/id3/id3v2.h"

#include <algorithm>

static bool HasReplayGain(const NTag &tags)
{
    return std::ranges::any_of(tags.Tags, [](const STInternalTag &element) {
        return element.Name.StartsWith(L"replaygain_", true);
    });
}

bool WriteRawAACTags(const XFile &file, const NTag &tags)
{
    enum TagDefault : uint32_t { OnlyApe, OnlyID3v1, OnlyID3v2 };
    const uint32_t wanted = ChosenOption(L"Tagging\\aacTagDefault");
    TagAPEv2 ape(file);
    TagID3v2 id3v2(file);
    TagID3v1 id3v1(file);
    if (ChosenOption(L"Tagging\\aacID3v2UnicodeEncode"))
        id3v2.SetOption(L"ID3v2EncodeUni");

    const ReadErrorWatch watch;
    bool writesApe = ape.IsPresent(), writesID3v2 = id3v2.IsPresent(), writesID3v1 = id3v1.IsPresent();
    if (watch.SawError())
        return false;
    // An ID3v1 tag alone holds only the beginnings of texts, and no loudness.
    if (!writesApe && !writesID3v2) {
        writesID3v1 = writesID3v1 || wanted == OnlyID3v1;
        writesID3v2 = wanted == OnlyID3v2 || (wanted == OnlyID3v1 && HasReplayGain(tags));
        writesApe = wanted != OnlyID3v1 && wanted != OnlyID3v2;
    }
    return BaseTag::ChangeTogether({&ape, &id3v2, &id3v1}, [&](BaseTag &tag) {
        const bool writes = &tag == &ape ? writesApe : &tag == &id3v2 ? writesID3v2 : writesID3v1;
        return !writes || tag.Merge(tags);
    });
}

bool RemoveRawAACTags(const XFile &file, const XStrList &names)
{
    TagAPEv2 ape(file);
    TagID3v2 id3v2(file);
    TagID3v1 id3v1(file);
    return BaseTag::ChangeTogether({&ape, &id3v2, &id3v1}, [&names](BaseTag &tag) {
        return names.IsEmpty() ? tag.Remove() : tag.RemoveFields(names);
    });
}
