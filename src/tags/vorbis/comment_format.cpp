/*
 * Maps the names of fields to those of comments and back, for Opus, Ogg Vorbis, Speex and FLAC.
 * Each format has a table of fields whose comment name the user can choose or which is fixed. The
 * constructor of CommentMapping reads the settings once and stores the chosen names in chosen_, in
 * the order of the table. ToComment and ToField then use the same index for both, so a changed
 * setting takes effect only in a new mapping.
 */
#include "tags/vorbis/comment_format.h"

#include "core/settings/global_options.h"
#include "core/settings/settings.h"

#include <algorithm>

// The position of a choice is the value of its setting, so the order must not change. An empty
// choice stands for the field's own name: with 0, a track is written as "TRACKNUMBER", with 1 as
// "Track". Where the last value is false, a choice is read as this field only while it is the
// selected one, as "Performer" may also be a field of its own.
static constexpr CommentName OpusNames[] = {
    {L"Track", L"OGGVCMap_Track", {L"TRACKNUMBER", L""}},
    {L"Disc", L"OGGVCMap_Disc", {L"DISCNUMBER", L""}},
    {L"Label", L"OGGVCMap_Label1", {L"", L"Organization"}, false},
    {L"Year", L"OGGVCMap_Year", {L"Date", L""}},
    {L"Comment", L"OGGVCMap_Comment1", {L"", L"Description"}, false},
    {L"Conductor", L"OGGVCMap_Conductor1", {L"", L"Performer"}, false},
    {L"Album Artist", L"OGGVCMap_AlbumArtist", {L"ALBUMARTIST", L""}},
};

static constexpr CommentName OggVorbisNames[] = {
    {L"Track", nullptr, {L"TRACKNUMBER"}},
    {L"Disc", nullptr, {L"DISCNUMBER"}},
    {L"Label", L"OGGVCMap_Label1", {L"", L"Organization"}, false},
    {L"Year", L"OGGVCMap_Year", {L"Date", L""}},
    {L"Comment", L"OGGVCMap_Comment1", {L"", L"Description"}, false},
    {L"Conductor", L"OGGVCMap_Conductor1", {L"", L"Performer"}, false},
    {L"Album Artist", L"OGGVCMap_AlbumArtist", {L"ALBUMARTIST", L""}},
    {L"Catalog #", L"OGGVCMap_Catalog", {L"CATALOGNUMBER", L"", L"LABELNO", L"PRODUCTNUMBER"}},
};

// "Ensemble" can be chosen for writing the album artist, but ToField returns it unchanged.
static constexpr CommentName FlacNames[] = {
    {L"Track", nullptr, {L"TRACKNUMBER"}},
    {L"Disc", nullptr, {L"DISCNUMBER"}},
    {L"Label", L"FLACVCMap_Label1", {L"", L"Organization"}, false},
    {L"Year", L"FLACVCMap_Year", {L"Date", L""}},
    {L"Comment", L"FLACVCMap_Comment1", {L"", L"Description"}, false},
    {L"Conductor", L"FLACVCMap_Conductor1", {L"", L"Performer"}, false},
    {L"Album Artist", L"FLACVCMap_AlbumArtist", {L"ALBUMARTIST", L"", L"Ensemble"}},
    {L"Catalog #", L"FLACVCMap_Catalog", {L"CATALOGNUMBER", L"", L"LABELNO", L"PRODUCTNUMBER"}},
    {L"_crc", nullptr, {L"CRC"}},
};

const CommentFormat OpusComments = {.Names = OpusNames,
                                    .UppercaseSetting = L"OggTagForceUppercase",
                                    .DropPicturesSetting = L"OGGVC_AlbumArt"};
const CommentFormat OggVorbisComments = {.Names = OggVorbisNames,
                                         .UppercaseSetting = L"OggTagForceUppercase",
                                         .DropPicturesSetting = L"OGGVC_AlbumArt"};
// The table is that of Ogg Vorbis, so its settings apply here, too. Pictures are never written as
// comments, whatever the settings say.
const CommentFormat SpeexComments = {.Names = OggVorbisNames,
                                     .UppercaseSetting = L"OggTagForceUppercase",
                                     .PicturesAreComments = false,
                                     .Known = CommonNames::All,
                                     .FieldWithoutName = L"Comment"};
const CommentFormat FlacComments = {.Names = FlacNames,
                                    .RatingSetting = L"FLACRating",
                                    .PicturesAreComments = false,
                                    .OtherAlbumArtist = L"Ensemble"};

static uint32_t GetSetting(const wchar_t *name)
{
    static const XStr key = BuildSettingsKeyPath(L"\\Tagging");
    // Without a name the result is 0, which selects the first choice and leaves uppercase off.
    return name ? static_cast<uint32_t>(XRegistry::GetDWORD(name, SettingsHive, key.c_str())) : 0;
}

// Returns the name that the setting selects, or the last one if the number is too large.
static std::wstring_view ChooseName(const CommentName &name)
{
    const uint32_t setting = GetSetting(name.Setting);
    std::wstring_view chosen = name.Choices[0];
    // Unused elements have a null pointer and end the list, while L"" has none and is a real
    // choice. For "Catalog #", 2 selects "LABELNO", and both 3 and 7 select "PRODUCTNUMBER".
    for (uint32_t i = 1; i < name.Choices.size() && i <= setting && name.Choices[i].data(); i++)
        chosen = name.Choices[i];
    return chosen;
}

// The rating setting is limited to 2 before the cast, so larger numbers count as 2.
CommentMapping::CommentMapping(const CommentFormat &format, const XRegistrySnapshot &)
    : Format(format), Ratings(static_cast<RatingRange>(std::min(GetSetting(format.RatingSetting), 2u))),
      WritePictures(format.PicturesAreComments && GetSetting(format.DropPicturesSetting) == 0),
      uppercase_(GetSetting(format.UppercaseSetting) != 0)
{
    std::ranges::transform(format.Names, chosen_.begin(), ChooseName);
}

XStr CommentMapping::ToComment(const XStr &field) const
{
    XStr comment = CommonNameOfField(field, NamesIn::VorbisComments);
    const XStr known = FieldOfCommonName(field, CommonNames::Synonyms);
    // The table overrides the common name. Synonyms are resolved first, so that they find the same
    // row as the field itself.
    for (size_t i = 0; i < Format.Names.size(); i++)
        if (known.Equals(Format.Names[i].Field, true))
            comment = chosen_[i].empty() ? known : XStr(chosen_[i]);
    // In a Vorbis comment, the first "=" ends the name, so a name can't contain one.
    comment.Replace(L"=", L"_");
    return uppercase_ ? comment.Upper() : comment;
}

XStr CommentMapping::ToField(const XStr &comment) const
{
    // This must precede the table, where "Ensemble" is a choice of the album artist and would be
    // read as that field.
    if (Format.OtherAlbumArtist && comment.Equals(Format.OtherAlbumArtist, true))
        return comment;
    for (size_t i = 0; i < Format.Names.size(); i++) {
        const CommentName &name = Format.Names[i];
        // Empty choices are skipped. With the setting at 0, "Organization" doesn't match the
        // label; with 1 it does. "LABELNO" is read as the catalog number with any setting.
        const bool isIts = std::ranges::any_of(name.Choices, [&](std::wstring_view choice) {
            return !choice.empty() && comment.Equals(choice, true) &&
                   (name.AlwaysRead || choice == chosen_[i]);
        });
        if (isIts)
            return name.Field;
    }
    return FieldOfCommonName(comment, Format.Known);
}
