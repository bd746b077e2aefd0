/*
 * Applies the user's MP3 settings to the writing of tags, and chooses which kinds of tags a file
 * gets. The constructor turns the stored settings into options of the ID3v2 and ID3v1 writers, so
 * they are fixed once the object exists. Change starts from the kinds that are present, lets the
 * settings add others where these don't suffice, and leaves the writing to TagsAround.
 */
#include "formats/mp3/tags.h"

#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "engine/bases/module_option.h"
#include "tags/common_names.h"
#include "tags/genres.h"

#include <algorithm>

namespace
{

// The choices of the settings that enable an option for writing ID3v2.
struct OptionChoice {
    const wchar_t *Setting;
    uint32_t Choice;   // 0: any except the first
    const wchar_t *Option;
    uint32_t Initial = 0;
};
// The two rows for the text encoding compare one setting with different values, so at most one of
// their options is set, and neither for a value other than 1 or 2.
constexpr OptionChoice WritingOptions[] = {
    {L"Tagging\\Mp3ID3v2Version", 3, L"ID3v2WriteV24"},
    {L"Tagging\\Mp3ID3v2UnicodeEncode", 1, L"ID3v2EncodeUni", InitialID3v2Encoding},
    {L"Tagging\\Mp3ID3v2UnicodeEncode", 2, L"ID3v2EncodeUTF8", InitialID3v2Encoding},
    {L"Tagging\\Mp3ID3v2AllowFullDate", 0, L"WriteFullDateInYearTag"},
    {L"Tagging\\Mp3ID3v2WriteStrictYearDate", 0, L"WriteStrictYearDate"},
};

// A stored 0 means no padding and differs from a missing value, which gives 1024 bytes. Negative
// values count as 0, since the cast would make them huge.
size_t ChosenPadding()
{
    bool missing;
    const int32_t bytes = XRegistry::GetDWORD(L"Mp3TagPadding", SettingsHive,
                                              BuildSettingsKeyPath(L"\\Tagging").c_str(), &missing);
    return missing ? 1024 : static_cast<size_t>(std::max(bytes, 0));
}

}   // namespace

// A setting can only turn on a meaning that the caller left open. An explicit choice of the caller
// stays.
ID3v2OptionOverrides WithMP3Settings(ID3v2OptionOverrides overrides)
{
    if (overrides.TPE2 == ID3v2OptionOverrides::NotGiven && ChosenOption(L"Tagging\\Mp3ID3v2TPE2Orchestra"))
        overrides.TPE2 = ID3v2OptionOverrides::On;
    if (overrides.TIT1 == ID3v2OptionOverrides::NotGiven && ChosenOption(L"Tagging\\Mp3ID3v2TIT1Style"))
        overrides.TIT1 = ID3v2OptionOverrides::On;
    return overrides;
}

MP3Tags::MP3Tags(XFile &file, const ID3v2OptionOverrides &overrides) : TagsAround(file)
{
    Ape.MaxSearched = TagAPEv2::LongSearch;   // many files have one, and decoders read it if it is damaged
    for (const OptionChoice &option : WritingOptions) {
        const uint32_t chosen = ChosenOption(option.Setting, option.Initial);
        if (option.Choice ? chosen == option.Choice : chosen != 0)
            ID3v2.SetOption(option.Option);
    }
    WithMP3Settings(overrides).Apply(ID3v2);
    ID3v2.MaxPadding = ChosenPadding();
    writesID3v10_ = ChosenOption(L"Tagging\\Mp3ID3v1WriteV10") != 0;
    if (writesID3v10_)
        ID3v1.SetOption(L"ID3v1Write10");
}

void MP3Tags::Change(const NTag &tags, const XStrList &removed)
{
    enum TagDefault : uint32_t { ApeAndID3v1, OnlyApe, OnlyID3v1, OnlyID3v2, ID3v2AndID3v1 };
    const uint32_t setting = ChosenOption(L"Tagging\\Mp3TagDefault", InitialTagCreation);
    Kinds kinds = Present();
    if (!kinds.Ape && !kinds.ID3v2 && (!kinds.ID3v1 || !FitsID3v1(tags))) {
        kinds.Ape = setting == ApeAndID3v1 || setting == OnlyApe;
        // ReplayGain fields don't fit in ID3v1, so they add an ID3v2 tag even if the user wants
        // only ID3v1.
        kinds.ID3v2 =
            setting == OnlyID3v2 || setting == ID3v2AndID3v1 || (setting == OnlyID3v1 && HasReplayGain(tags));
        kinds.ID3v1 |= setting == ApeAndID3v1 || setting == OnlyID3v1 || setting == ID3v2AndID3v1;
    }
    const bool hasPictures = std::ranges::any_of(tags.Tags, IsAlbumArtName, &STInternalTag::Name);
    if (kinds.Ape && hasPictures && setting != ApeAndID3v1 && setting != OnlyApe)
        kinds.ID3v2 = true;   // common players find them only there
    TagsAround::Change(kinds, tags, removed);
}

bool MP3Tags::FitsID3v1(const NTag &tags) const
{
    return std::ranges::all_of(tags.Tags, [this](const STInternalTag &element) {
        const XStr name = FieldOfCommonName(element.Name, CommonNames::Synonyms).Upper();
        const int64_t length = element.Value.Length();
        // Text that changes on the way through the ANSI code page would lose characters.
        if (XStr::FromAnsi(element.Value.ToAnsi()) != element.Value)
            return false;
        if (name == L"ARTIST" || name == L"TITLE" || name == L"ALBUM")
            return length <= 30;
        // A track number takes the last two of the comment's 30 bytes, unless the older version
        // 1.0 is written.
        if (name == L"COMMENT")
            return length <= (writesID3v10_ ? 30 : 28);
        if (name == L"GENRE")
            return WStrEqualNoCase(GenreName(GenreCode(element.Value)), element.Value);
        // An empty value fits in both versions. "7" fits only where a number can be stored, and
        // "7/12" fails the check for digits.
        if (name == L"TRACK")   // without the total
            return length == 0 ||
                   (!writesID3v10_ && element.Value.ToInt64() >= 1 && element.Value.ToInt64() <= 255 &&
                    element.Value.Text().find_first_not_of(L"0123456789") == std::wstring::npos);
        return name == L"YEAR" && length <= 4;
    });
}
