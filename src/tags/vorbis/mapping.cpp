/*
 * Converts NAME=value comments to tag fields and back. Both directions build a CommentMapping from
 * the current settings and let it translate the names. Reading collects the pictures in tags of
 * their own and joins numbers with their totals at the end; writing splits the totals first, then
 * creates the new comments and deletes the old ones that hold the same fields. HoldsField makes
 * this decision for both writing and removing, so a field disappears under each name that it is
 * read from.
 */
#include "tags/vorbis/mapping.h"

#include "images/image_info.h"
#include "tags/cd_toc.h"
#include "tags/common_names.h"
#include "tags/rating.h"
#include "tags/tag_text.h"
#include "tags/vorbis/opus_gain.h"
#include "tags/vorbis/picture_block.h"

#include <algorithm>
#include <stdexcept>

namespace
{

constexpr std::wstring_view PictureComment = L"METADATA_BLOCK_PICTURE";
constexpr std::wstring_view OldCoverComment = L"COVERART";   // the picture alone, in old files
constexpr std::wstring_view OldCoverTypeComment = L"COVERARTMIME";
constexpr size_t MaxComments = 10000;   // many more would take hours to edit

// A number and its total are stored in two comments.
constexpr struct {
    std::wstring_view Field;
    std::wstring_view Total;
    std::wstring_view Unknown;                   // a number of only these characters is not known
} Totals[] = {{L"Track", L"TRACKTOTAL", L" "},   // 0 is the hidden track
              {L"Disc", L"DISCTOTAL", L"0 "}};

// Returns whether the comment contains the total for this field. The field may be the total itself.
bool IsTotalOf(const XStr &comment, const XStr &field)
{
    // The second test matches two different names of the same total, since both lead to the same
    // numbered field.
    const XStr numbered = FieldWithTotal(comment);
    return !numbered.IsEmpty() && (field.Equals(numbered, true) || FieldWithTotal(field) == numbered);
}

XStr NameOf(const std::string &comment)
{
    // Without "=", find returns npos and the whole comment is taken as the name.
    return DecodeTagFieldName(std::string_view(comment).substr(0, comment.find('=')));
}

XStr FieldOf(const std::string &comment, const CommentMapping &mapping)
{
    const size_t nameEnd = comment.find('=');
    if (nameEnd == comment.npos)
        return mapping.Format.FieldWithoutName;
    const XStr name = NameOf(comment);
    // The field of a tempo comment depends on its value, too, so the value must be decoded before
    // the name is mapped.
    return mapping.ToField(
        IsTempoField(name) ? NameForValue(name, DecodeTagText(std::string_view(comment).substr(nameEnd + 1)))
                           : name);
}

bool IsOldCover(const XStr &name)
{
    return name.Equals(OldCoverComment, true) || name.Equals(OldCoverTypeComment, true);
}

bool IsPictureComment(const XStr &name)
{
    return name.Equals(PictureComment, true) || IsOldCover(name);
}

bool ReadPicture(const std::string &comment, PictureBlock &picture)
{
    // If there is no "=", npos + 1 wraps around to 0 and the whole comment is decoded.
    std::string text;
    if (!Base64Decode(std::string_view(comment).substr(comment.find('=') + 1), text))
        return false;
    const std::span bytes(reinterpret_cast<const uint8_t *>(text.data()), text.size());
    // Some programs store the mere picture here, too, or with the block's header in a FLAC file.
    constexpr size_t blockHeader = 4;
    if (!NameOf(comment).Equals(OldCoverComment, true) && !XImageInfo(bytes).HasSignature())
        return picture.Read(bytes) ||
               (bytes.size() > blockHeader && picture.Read(bytes.subspan(blockHeader)));
    // Here only the image itself is known, so type and description keep their defaults. COVERART
    // gets here even without a known signature, which is why the type is checked once more.
    picture.Data.assign(bytes.begin(), bytes.end());
    return XImageInfo(bytes).Type != XImageInfo::Unknown;
}

std::string MakeComment(const XStr &name, const XStr &value)
{
    return EncodeTagFieldName(name) + "=" + value.ToUTF8();
}

std::string MakePictureComment(const STInternalTag &albumArt)
{
    const XMem bytes = PictureBlock(albumArt).ToBytes();
    return XStr(PictureComment).ToUTF8() + "=" + Base64Encode(bytes.data(), bytes.size());
}

// Returns whether the field is read from this comment, or would be written to it.
bool HoldsField(const std::string &comment, const XStr &field, const CommentMapping &mapping)
{
    const XStr name = NameOf(comment);
    // Writing or removing a field must catch the comments it is read from, the one it would be
    // written to, its total and the other names of the same gain. Otherwise an old value would
    // reappear when the file is read again.
    if (!IsAlbumArtName(field))
        return FieldOf(comment, mapping).Equals(field, true) || name.Equals(mapping.ToComment(field), true) ||
               IsTotalOf(name, field) || AreOneGain(name, field);
    XStr typeText, description;
    SplitAlbumArtName(field, typeText, description);
    PictureBlock picture;
    // Without a description, the field stands for each picture of this type. A picture comment
    // that can't be read matches no field.
    return IsPictureComment(name) && ReadPicture(comment, picture) &&
           AlbumArtTypeSuffix(static_cast<int>(picture.Type)).Mid(2).Equals(typeText, true) &&
           (description.IsEmpty() || picture.Description == description);
}

}   // namespace

void VorbisCommentsToTag(const VorbisComments &comments, const CommentFormat &format, NTag &tag)
{
    const CommentMapping mapping(format);
    // Both kinds are kept apart until all comments are read, because a cover in the old form
    // counts only if there is no other picture.
    NTag pictures, oldCover;
    tag.Tags.clear();
    for (const std::string &comment :
         std::span(comments.List).first(std::min(comments.List.size(), MaxComments))) {
        const std::string_view text = std::string_view(comment).substr(comment.find('=') + 1);
        const XStr name = FieldOf(comment, mapping);
        if (name.IsEmpty() || text.empty())
            continue;
        const XStr value = DecodeTagText(text);
        // A picture comment that yields no picture is skipped rather than shown as text. Of
        // several ratings, the first one wins.
        if (PictureBlock picture; IsPictureComment(name) && ReadPicture(comment, picture))
            (name.Equals(OldCoverComment, true) ? oldCover : pictures)
                .AddAlbumArt(static_cast<int>(picture.Type), picture.Description, std::move(picture.Data));
        else if (IsPictureComment(name) || value.IsEmpty())
            continue;
        else if (!name.Equals(L"rating", true))
            AddReadValue(tag, name, value);
        else if (!tag.Contains(name))
            tag.Add(name, ReadRating(value, mapping.Ratings));
    }
    tag.MergeMoveFrom(pictures.Tags.empty() ? oldCover : pictures, false);
    // A total may come before or after its number, so they can be joined only when all comments
    // are read.
    JoinTotals(tag);
    // For the same reason the substitute is looked up last: a real album artist may be the final
    // comment.
    if (format.OtherAlbumArtist && !tag.Contains(L"Album Artist"))
        if (STInternalTag *artist = tag.Find(format.OtherAlbumArtist))
            artist->Name = L"Album Artist";
}

void RemovePictureComments(VorbisComments &comments, PictureComments removed)
{
    std::erase_if(comments.List, [removed](const std::string &comment) {
        const XStr name = NameOf(comment);
        return removed == PictureComments::All ? IsPictureComment(name) : IsOldCover(name);
    });
}

void RequireAllComments(const VorbisComments &comments)
{
    // Exactly 10000 comments are still read completely, so they don't throw.
    if (comments.List.size() > MaxComments)
        throw std::runtime_error(XStr::Printf(L"Warning: only the first %llu of %llu comments are read.",
                                              MaxComments, comments.List.size())
                                     .ToUTF8());
}

// Appends one comment for each value of the element.
static void AppendComments(const STInternalTag &element, const CommentMapping &mapping,
                           std::vector<std::string> &comments)
{
    const XStr name = mapping.ToComment(element.Name);
    // Pictures are recognized by the name of the field, and their comment has a fixed name that no
    // setting changes.
    if (IsAlbumArtName(element.Name)) {
        if (mapping.WritePictures && !element.Data.empty())
            comments.push_back(MakePictureComment(element));
    } else if (element.Value.IsEmpty()) {
        return;
    } else if (name.Equals(L"rating", true)) {
        comments.push_back(MakeComment(name, WriteRating(element.Value, mapping.Ratings)));
    } else if (IsTempoField(name)) {
        for (const XStr &tempo : SplitValues(element.Value))   // players read the first one
            comments.push_back(MakeComment(name, TempoWithoutUnit(tempo)));
    } else if (IsSingleValueTagField(element.Name) && !element.HasSeveralValues) {
        // The text of such a field is written whole, even if SplitValues would divide it, unless
        // the element is marked as having several values.
        comments.push_back(MakeComment(name, element.Value));
    } else {
        for (const XStr &value : SplitValues(element.Value))
            comments.push_back(MakeComment(name, value));
    }
}

static void SplitTotals(NTag &tag)
{
    for (const auto &total : Totals) {
        const XStr value = tag.GetValue(total.Field);
        // A number without "/" stays as it is, and so does a total that the tag has as a separate
        // field.
        if (!value.Contains(L"/"))
            continue;
        XStr numberText, totalText;
        SplitNumberAndTotal(value, numberText, totalText);
        tag.RemoveByName(total.Total);
        // "0/2" for Disc consists only of unknown characters before the slash, so just the total 2
        // remains. "0/12" for Track keeps its 0. An empty number is unknown in both cases.
        const bool isUnknown = numberText.Text().find_first_not_of(total.Unknown) == std::wstring::npos;
        tag.SetValue(total.Field, isUnknown ? XStr() : numberText);   // the sides of records have "A1"
        // A total that is 0 or not a number is dropped: "3/0" becomes a mere 3.
        if (totalText.ToInt64())
            tag.Add(total.Total, totalText);
    }
}

static void TurnTOCIntoText(NTag &tag)
{
    const STInternalTag *toc = tag.Find(L"_cdtoc");
    if (!toc || toc->Data.empty())
        return;
    // The text must be made before the removal, because toc points to an element of the tag.
    const XStr text = MakeCDTOCString(TOCFromBytes(toc->Data));
    tag.RemoveByName(L"_cdtoc");
    if (!text.IsEmpty())
        tag.SetValue(L"CDTOC", text);
}

bool TagToVorbisComments(const NTag &tag, const CommentFormat &format, VorbisComments &comments)
{
    const CommentMapping mapping(format);
    // Checksums are written only if the mapping gives them a comment name without the leading
    // underscore of internal fields.
    const bool hasChecksums = !mapping.ToComment(L"_crc").StartsWith(L"_");
    // The copy is needed because splitting the totals and converting the TOC change the fields.
    NTag fields = tag;
    fields.RemoveInternal(NTag::KeepCDTOC | NTag::KeepAlbumArt | (hasChecksums ? NTag::KeepCRC : 0));
    if (fields.Tags.empty())
        return false;
    SplitTotals(fields);
    TurnTOCIntoText(fields);

    // New comments are gathered separately, so that the deletion for a later element can't hit
    // them. Track, for instance, also deletes old comments with its total, but not the new one.
    std::vector<std::string> written;
    for (const STInternalTag &element : fields.Tags) {
        const size_t before = written.size();
        AppendComments(element, mapping, written);
        // An element that produced nothing, such as an empty value or a picture when pictures
        // aren't written, leaves the old comments alone.
        if (written.size() == before)
            continue;
        // One written picture replaces all old picture comments, whatever their type.
        std::erase_if(comments.List, [&](const std::string &comment) {
            return IsAlbumArtName(element.Name) ? IsPictureComment(NameOf(comment))
                                                : HoldsField(comment, element.Name, mapping);
        });
    }
    std::ranges::move(written, std::back_inserter(comments.List));
    return true;
}

void RemoveVorbisComments(VorbisComments &comments, const CommentFormat &format, const XStrList &names)
{
    const CommentMapping mapping(format);
    std::erase_if(comments.List, [&](const std::string &comment) {
        return names.IsEmpty() || std::ranges::any_of(names, [&](const XStr &name) {
                   return HoldsField(comment, name, mapping);
               });
    });
}
