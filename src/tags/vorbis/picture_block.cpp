#include "tags/vorbis/picture_block.h"

#include "images/image_info.h"
#include "tags/tag_text.h"

static void AppendNumber(XMem &bytes, size_t number)
{
    for (int shift = 24; shift >= 0; shift -= 8)
        bytes.push_back(static_cast<uint8_t>(number >> shift));
}

template <class Field>
static void AppendField(XMem &bytes, const Field &field)
{
    AppendNumber(bytes, field.size());
    bytes.insert(bytes.end(), field.begin(), field.end());
}

static bool TakeNumber(std::span<const uint8_t> &bytes, uint32_t &number)
{
    if (bytes.size() < 4)
        return false;
    number = static_cast<uint32_t>(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    bytes = bytes.subspan(4);
    return true;
}

template <class Field>
static bool TakeField(std::span<const uint8_t> &bytes, Field &field)
{
    uint32_t size;
    if (!TakeNumber(bytes, size) || size > bytes.size())
        return false;
    field.assign(bytes.begin(), bytes.begin() + size);
    bytes = bytes.subspan(size);
    return true;
}

PictureBlock::PictureBlock(const STInternalTag &albumArt) : Data(albumArt.Data)
{
    XStr typeText;
    SplitAlbumArtName(albumArt.Name, typeText, Description);
    Type = static_cast<uint32_t>(AlbumArtTypeFromName(typeText));
    const XImageInfo info(Data);
    MimeType = info.MimeType;
    Width = info.Width;
    Height = info.Height;
}

bool PictureBlock::Read(std::span<const uint8_t> bytes)
{
    std::string description;
    uint32_t depth, colours;
    if (!TakeNumber(bytes, Type) || !TakeField(bytes, MimeType) || !TakeField(bytes, description) ||
        !TakeNumber(bytes, Width) || !TakeNumber(bytes, Height) || !TakeNumber(bytes, depth) ||
        !TakeNumber(bytes, colours) || !TakeField(bytes, Data))
        return false;
    Description = DecodeTagText(description);
    return true;
}

XMem PictureBlock::ToBytes() const
{
    XMem bytes;
    AppendNumber(bytes, Type);
    AppendField(bytes, MimeType);
    AppendField(bytes, Description.ToUTF8());
    for (const uint32_t number : {Width, Height, 0u, 0u})   // no colour depth, no colour table
        AppendNumber(bytes, number);
    AppendField(bytes, Data);
    return bytes;
}
