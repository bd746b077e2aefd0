/*
 * Translates between attached image files and the picture elements of an NTag. The base of the
 * file name gives the picture type, and old and new pictures are matched by this type, not by
 * their number. The functions that change pictures only assemble the content of a new Attachments
 * element and put it into the replacements; the file itself is written later. Kept attachments are
 * copied as raw bytes, so that their names and UIDs survive.
 */
#include "tags/matroska/pictures.h"

#include "core/random.h"
#include "images/image_info.h"

#include <algorithm>
#include <span>

using EBML::Element;

namespace Matroska
{

namespace
{

// 134,217,728 bytes. Larger pictures are skipped when reading and refused when writing.
constexpr int64_t MaxPictureSize = 128 << 20;

struct PictureKeyword {
    const wchar_t *Keyword;
    const wchar_t *Type;
};

// The order matters, since both directions take the first match. "front cover" and "cover" are
// both read as the front cover, but new files are named "cover". In the same way, a new back cover
// is named "back cover", though "back" is understood as well.
constexpr PictureKeyword PictureKeywords[] = {
    {L"cover", L"Front Album Cover"},
    {L"front cover", L"Front Album Cover"},
    {L"back cover", L"Back Album Cover"},
    {L"back", L"Back Album Cover"},
    {L"disc", L"Media"},
    {L"media", L"Media"},
    {L"artist", L"Artist"},
};

// "cover.jpg" gives "Front Album Cover". An unknown name is itself the type: "live.2.png" gives
// "live.2", because only the last extension is cut off. A name without a dot is used whole.
XStr TypeOfFileName(const std::string &fileName)
{
    const XStr base = XStr::FromUTF8(fileName.substr(0, fileName.rfind('.')));
    for (const PictureKeyword &row : PictureKeywords)
        if (base.Equals(row.Keyword, true))
            return row.Type;
    return base;
}

// The inverse of TypeOfFileName. A type without a keyword becomes the file name, so that reading
// returns the same type.
XStr BaseNameOfType(const XStr &type)
{
    for (const PictureKeyword &row : PictureKeywords)
        if (type.Equals(row.Type, true))
            return row.Keyword;
    return type;
}

XStr TypeOfElement(const XStr &name)
{
    XStr type, description;
    SplitAlbumArtName(name, type, description);
    return type;
}

// One child of the Attachments element. Data gives just the position of the content, which is
// loaded when needed, and Whole is used to copy the element unchanged.
struct Attachment {
    Element Whole;
    std::optional<Element> Data;
    std::string FileName;
    std::string MimeType;

    // Callers may use Data without a check once this, or Shows, has returned true.
    bool IsPicture() const { return Data && !FileName.empty() && MimeType.starts_with("image/"); }
    XStr ElementName(int number) const { return MakeAlbumArtName(number, TypeOfFileName(FileName), L""); }
    // Compares only the types. The number 1 is arbitrary, since TypeOfElement drops it again.
    bool Shows(const XStr &elementName) const
    {
        return IsPicture() && IsAlbumArtName(elementName) &&
               TypeOfElement(ElementName(1)).Equals(TypeOfElement(elementName), true);
    }
    bool ShowsAny(const XStrList &names) const
    {
        return std::ranges::any_of(names, [this](const XStr &name) { return Shows(name); });
    }
};

std::vector<Attachment> ListAttachments(const Segment &segment)
{
    const EBML::Reader &reader = segment.Reader();
    std::vector<Attachment> attachments;
    segment.ForEachChildOf(Id::Attachments, [&](const Element &element) {
        Attachment &attachment = attachments.emplace_back();
        attachment.Whole = element;
        if (element.Id != Id::AttachedFile)
            return;
        reader.ForEachChild(element, [&](const Element &child) {
            if (child.Id == Id::FileName) {
                attachment.FileName = reader.ReadUTF8(child);
            } else if (child.Id == Id::FileMimeType) {
                attachment.MimeType = reader.ReadUTF8(child);
            } else if (child.Id == Id::FileData) {
                // With two contents, it would be unclear which one the name and the type describe.
                if (attachment.Data)
                    throw EBML::ParseError();
                attachment.Data = child;
            }
        });
    });
    return attachments;
}

// The extension and the MIME type come from the image bytes, not from the caller. An empty, too
// large or unknown image throws, which ends the whole update before the file is written.
XMem MakeAttachedFile(const STInternalTag &picture)
{
    if (picture.Data.empty() || std::ssize(picture.Data) > MaxPictureSize)
        throw EBML::ParseError();
    const XImageInfo image(picture.Data);
    if (image.Type == XImageInfo::Unknown)
        throw std::runtime_error("Malformed or unsupported image");
    XMem data, element;
    EBML::AppendString(data, Id::FileName,
                       BaseNameOfType(TypeOfElement(picture.Name)).ToUTF8() + "." + image.Extension);
    EBML::AppendString(data, Id::FileMimeType, image.MimeType);
    EBML::AppendElement(data, Id::FileData, picture.Data);
    // Sixteen hex digits fill the 64 bits. Setting the lowest bit makes the number odd and thus
    // different from 0.
    EBML::AppendUInt(data, Id::FileUID, MakeRandomHexId().Left(16).HexToUInt64() | 1);   // must not be 0
    EBML::AppendElement(element, Id::AttachedFile, data);
    return element;
}

XMem Serialize(const Segment &segment, std::span<const Attachment> attachments)
{
    XMem data;
    for (const Attachment &attachment : attachments)
        EBML::AppendBytes(data, segment.Reader().ReadElement(attachment.Whole));
    return data;
}

}   // namespace

void ReadPictures(const Segment &segment, NTag &tag)
{
    // Counts all types together. A skipped picture uses up no number, because the increment is
    // behind the checks.
    int number = 0;
    for (const Attachment &attachment : ListAttachments(segment))
        if (attachment.IsPicture() && !attachment.Data->IsTruncated &&
            attachment.Data->DataSize() <= MaxPictureSize)
            tag.AddData(attachment.ElementName(++number), segment.Reader().ReadBinary(*attachment.Data));
}

// The new pictures replace the first old one at its position, so that a front cover remains the first
// picture. A picture that the file already contains keeps its name, its description and its UID, to which
// tags may refer.
void ReplacePictures(const Segment &segment, const NTag &tag, const XStrList &removed,
                     Replacements &replacements)
{
    // If the file has a font, a cover and a back cover, and a new cover is given, the font goes
    // into before, the old cover into replaced and the back cover into behind. If nothing is
    // replaced, everything is in before and new pictures follow at the end.
    std::vector<Attachment> before, replaced, behind;
    for (const Attachment &attachment : ListAttachments(segment)) {
        const auto isShown = [&](const STInternalTag &element) { return attachment.Shows(element.Name); };
        const bool goes = std::ranges::any_of(tag.Tags, isShown) || attachment.ShowsAny(removed);
        (goes ? replaced : replaced.empty() ? before : behind).push_back(attachment);
    }
    XMem data = Serialize(segment, before);
    bool isChanged = false;
    for (const STInternalTag &picture : tag.Tags) {
        if (!IsAlbumArtName(picture.Name))
            continue;
        // The sizes are compared first, so that old data is read only if it could be equal.
        const auto same = std::ranges::find_if(replaced, [&](const Attachment &old) {
            return old.Shows(picture.Name) && old.Data->DataSize() == std::ssize(picture.Data) &&
                   segment.Reader().ReadBinary(*old.Data) == picture.Data;
        });
        const bool isNew = same == replaced.end();
        // Taking the old pictures one by one from the front means that nothing has changed. If the
        // old ones are A and B and the new ones B and A, B isn't at the front, so the new order
        // counts as a change.
        isChanged = isChanged || isNew || same != replaced.begin();
        EBML::AppendBytes(data,
                          isNew ? MakeAttachedFile(picture) : segment.Reader().ReadElement(same->Whole));
        // An old picture can be matched only once. What remains in the list at the end has no
        // successor and is dropped, which is a change, too.
        if (!isNew)
            replaced.erase(same);
    }
    if (isChanged || !replaced.empty()) {
        EBML::AppendBytes(data, Serialize(segment, behind));
        replacements[Id::Attachments] = std::move(data);
    }
}

void RemovePictures(const Segment &segment, const XStrList &names, Replacements &replacements)
{
    std::vector<Attachment> attachments = ListAttachments(segment);
    const auto goes = [&names](const Attachment &attachment) {
        return names.IsEmpty() ? attachment.IsPicture() : attachment.ShowsAny(names);
    };
    // If nothing matches, there is no replacement and the element stays untouched. If no
    // attachment is left, nullopt removes the element instead of leaving an empty one.
    if (std::erase_if(attachments, goes) > 0)
        replacements[Id::Attachments] =
            attachments.empty() ? std::nullopt : std::optional(Serialize(segment, attachments));
}

}   // namespace Matroska
