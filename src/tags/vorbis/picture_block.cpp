/*
 * Converts album art between a tag element and the bytes of a picture block. Numbers are
 * big-endian, and each text and the image data follow their size. Read and ToBytes must keep the
 * same order of fields.
 */
#include "tags/vorbis/picture_block.h"

#include "core/byte_order.h"
#include "images/image_info.h"
#include "tags/artwork.h"
#include "tags/tag_text.h"
#include "tags/vorbis/take_field.h"

template <class Field>
static void AppendField(XMem &bytes, const Field &field)
{
    AppendBigEndian(bytes, field.size());
    bytes.insert(bytes.end(), field.begin(), field.end());
}

// Only type and description come from the element's name; MIME type and dimensions are taken from
// the image data itself.
PictureBlock::PictureBlock(const STInternalTag &albumArt) : Data(albumArt.Data)
{
    XStr typeText;
    SplitAlbumArtName(albumArt.Name, typeText, Description);
    Type = static_cast<uint32_t>(PictureTypeNumber(typeText));
    const XImageInfo info(Data);
    MimeType = info.MimeType;
    Width = info.Width;
    Height = info.Height;
}

// Each call removes its field from the bytes, so the order of the conditions is that of the
// layout. Depth and colours are read only to get past them. On failure, members read earlier keep
// their new values.
bool PictureBlock::Read(std::span<const uint8_t> bytes)
{
    std::string description;
    uint32_t depth, colours;
    if (!TakeNumber<std::endian::big>(bytes, Type) || !TakeField<std::endian::big>(bytes, MimeType) ||
        !TakeField<std::endian::big>(bytes, description) || !TakeNumber<std::endian::big>(bytes, Width) ||
        !TakeNumber<std::endian::big>(bytes, Height) || !TakeNumber<std::endian::big>(bytes, depth) ||
        !TakeNumber<std::endian::big>(bytes, colours) || !TakeField<std::endian::big>(bytes, Data))
        return false;
    Description = DecodeTagText(description);
    return MimeType != "-->";
}

XMem PictureBlock::ToBytes() const
{
    // This only saves reallocations; longer texts still fit.
    constexpr size_t otherFields = 1024;
    XMem bytes;
    bytes.reserve(Data.size() + otherFields);
    AppendBigEndian(bytes, Type);
    AppendField(bytes, MimeType);
    AppendField(bytes, Description.ToUTF8());
    // Some players reject a picture with a size but without a colour depth, and take the real one from it.
    const uint32_t depth = Width ? 24 : 0, tableSize = 0;
    for (const uint32_t number : {Width, Height, depth, tableSize})
        AppendBigEndian(bytes, number);
    AppendField(bytes, Data);
    return bytes;
}
