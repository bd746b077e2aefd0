/*
 * Collects the tags of an ASF file from the objects in its header. ReadASFTags loads the header
 * into memory and lets TagReader::ReadObjects go through it once for each kind of tag object.
 * HeaderReader hands out the bytes in order and throws std::out_of_range when a value does not
 * fit; TagReader catches this, sets IsDamaged and keeps what it has read. Add gives text and
 * numbers their field names and drops repeated values.
 */
#include "formats/external/asf_tags.h"

#include "core/byte_order.h"
#include "core/text/string_list.h"
#include "core/text/text_tools.h"
#include "core/wrong_bits.h"
#include "formats/external/asf_objects.h"
#include "tags/common_names.h"
#include "tags/id3/frames.h"
#include "tags/rating.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <stdexcept>

using std::string_view_literals::operator""sv;

namespace
{

using Bytes = std::span<const uint8_t>;

// The header objects that contain tags (ASF 1.2, sections 3 and 10.1).
constexpr std::string_view DescriptionId = "\x33\x26\xB2\x75\x8E\x66\xCF\x11\xA6\xD9\0\xAA\0\x62\xCE\x6C"sv;
constexpr std::string_view ExtendedDescriptionId =
    "\x40\xA4\xD0\xD2\x07\xE3\xD2\x11\x97\xF0\0\xA0\xC9\x5E\xA8\x50"sv;
constexpr std::string_view ExtensionId = "\xB5\x03\xBF\x5F\x2E\xA9\xCF\x11\x8E\xE3\0\xC0\x0C\x20\x53\x65"sv;
constexpr std::string_view MetadataLibraryId =
    "\x94\x1C\x23\x44\x98\x94\xD1\x49\xA1\x41\x1D\x13\x4E\x45\x70\x54"sv;

constexpr std::wstring_view PlayerRating = L"SharedUserRating";

// With a wrong bit, an object would seem to be of another kind.
bool IsNearly(std::string_view id, std::string_view wanted)
{
    return id == wanted || DifferByOneBit(id, wanted);
}

// Reads values from a part of the header, in order.
class HeaderReader
{
public:
    explicit HeaderReader(Bytes bytes) : rest_(bytes) {}

    bool IsAtEnd() const { return rest_.empty(); }
    Bytes Take(uint64_t size)
    {
        if (size > rest_.size())
            throw std::out_of_range("The header ends within a value.");
        const Bytes taken = rest_.first(size);
        rest_ = rest_.subspan(size);
        return taken;
    }
    uint64_t Number(size_t size) { return ReadLittleEndian<uint64_t>(Take(size).data(), size); }
    XStr Text(uint64_t size)
    {
        const Bytes bytes = Take(size);
        // An odd last byte is dropped. The text ends at its first zero, so stored terminators do
        // not become part of it.
        std::u16string text(bytes.size() / 2, 0);
        std::memcpy(text.data(), bytes.data(), text.size() * 2);
        return XStr::FromUTF16(text.c_str());
    }
    XStr ZeroEndedText()
    {
        size_t size = 0;
        // Goes in steps of whole UTF-16 units, as a single zero byte is also half of a letter such
        // as "A". Without a terminator, the Take below throws.
        while (size + 2 <= rest_.size() && (rest_[size] || rest_[size + 1]))
            size += 2;
        XStr text = Text(size);
        Take(2);
        return text;
    }

private:
    Bytes rest_;
};

class TagReader
{
public:
    void ReadObjects(HeaderReader objects, std::string_view wantedId, bool isExtension = false);

    NTag Tags;
    XStr TrackIndex;   // an obsolete track number that counts from 0
    bool IsDamaged = false;
    bool HasTimedLyrics = false;

private:
    void ReadObject(std::string_view id, HeaderReader object);
    void ReadDescription(HeaderReader object);
    void ReadAttribute(const XStr &name, uint64_t type, Bytes value);
    void ReadPicture(HeaderReader value);
    void Add(const XStr &name, const XStr &value);

    // Counted over all objects, so the limit in ReadAttribute holds for the whole file.
    int attributes_ = 0;
};

void TagReader::ReadObjects(HeaderReader objects, std::string_view wantedId, bool isExtension)
try {
    while (!objects.IsAtEnd()) {
        const Bytes idBytes = objects.Take(ASF::GUIDSize);
        const std::string_view id(reinterpret_cast<const char *>(idBytes.data()), ASF::GUIDSize);
        const uint64_t size = objects.Number(8);
        // A size below 24 wraps around to a huge number, which Take rejects. The walk then ends,
        // because the next object can't be located.
        HeaderReader object(objects.Take(size - ASF::GUIDSize - 8));
        if (IsNearly(id, wantedId)) {
            IsDamaged |= id != wantedId;
            // Passes the wanted id, since ReadObject compares exactly and would not recognise the
            // damaged one.
            ReadObject(wantedId, object);
        } else if (IsNearly(id, ExtensionId) && !isExtension) {
            IsDamaged |= id != ExtensionId;
            // A GUID and two bytes precede the size of the inner objects. isExtension limits the
            // nesting to one level.
            object.Take(ASF::GUIDSize + 2);
            ReadObjects(HeaderReader(object.Take(object.Number(4))), wantedId, true);
        }
    }
} catch (const std::out_of_range &) {
    IsDamaged = true;
}

// The objects after a damaged one are still read.
void TagReader::ReadObject(std::string_view id, HeaderReader object)
try {
    if (id == DescriptionId) {
        ReadDescription(object);
    } else if (id == ExtendedDescriptionId) {
        for (uint64_t left = object.Number(2); left > 0; --left) {
            const XStr name = object.Text(object.Number(2));
            const uint64_t type = object.Number(2);
            ReadAttribute(name, type, object.Take(object.Number(2)));
        }
    } else if (id == MetadataLibraryId) {
        for (uint64_t left = object.Number(2); left > 0; --left) {
            object.Take(4);   // the language and the stream
            // The variables are initialised from left to right, which has to match the order in
            // the file. Here all sizes come before the name, and the size of a value has four
            // bytes instead of two.
            const uint64_t nameSize = object.Number(2), type = object.Number(2), size = object.Number(4);
            const XStr name = object.Text(nameSize);
            ReadAttribute(name, type, object.Take(size));
        }
    }
} catch (const std::out_of_range &) {
    IsDamaged = true;
}

void TagReader::ReadDescription(HeaderReader object)
{
    // The five sizes stand in front of all texts. The fifth text is not read.
    uint64_t sizes[5];
    for (uint64_t &size : sizes)
        size = object.Number(2);
    constexpr const wchar_t *names[] = {L"Title", L"Author", L"Copyright", L"Description"};
    for (size_t i = 0; i < std::size(names); ++i)
        Add(names[i], object.Text(sizes[i]));
}

void TagReader::ReadAttribute(const XStr &name, uint64_t type, Bytes value)
{
    enum { Text, Binary };
    constexpr size_t maxNumberSize = 8;
    constexpr int maxAttributes = 10000;
    if (++attributes_ > maxAttributes)
        return;
    // These describe the stream.
    if (IsOneOfNoCase(name, {L"IsVBR", L"WMFSDKVersion", L"WMFSDKNeeded", L"DeviceConformanceTemplate"}))
        return;
    if (type == Binary && name == L"WM/Picture")
        return ReadPicture(HeaderReader(value));
    HasTimedLyrics |= name == L"WM/Lyrics_Synchronised";
    XStr text;
    // Types other than these two are read as little-endian numbers of up to eight bytes, so 07 00
    // 00 00 becomes "7". For the rest the text stays empty, and Add ignores it.
    if (type == Text)
        text = HeaderReader(value).Text(value.size());
    else if (type != Binary && value.size() <= maxNumberSize)
        text = XStr::FromInt64(static_cast<int64_t>(HeaderReader(value).Number(value.size())));
    else
        IsDamaged |= IsCommonField(name);   // a field that all programs store as text
    // Kept apart, because whether it is needed is known only after all objects were read.
    if (name.Equals(L"WM/Track", true))
        TrackIndex = text;
    else
        Add(name, text);
}

void TagReader::ReadPicture(HeaderReader value)
{
    const int type = static_cast<int>(value.Number(1));
    // The size comes before the two texts, but belongs to the picture behind them. If the picture
    // is cut off, Take throws before anything is added.
    const uint64_t size = value.Number(4);
    value.ZeroEndedText();   // the MIME type
    const XStr description = value.ZeroEndedText();
    const Bytes picture = value.Take(size);
    Tags.AddAlbumArt(type, description, XMem(picture.begin(), picture.end()));
}

// Windows Media Player stores 1, 25, 50, 75 or 99 for one to five stars.
XStr ReadPlayerRating(const XStr &value)
{
    // Integer division maps the five values to 2, 4, 6, 8 and 10: 25 gives 2 * (62 / 25) = 4, and
    // 99 gives 2 * (136 / 25) = 10.
    const int64_t number = value.ToInt64();
    return XStr::FromInt64(number < 1 ? 0 : 2 * ((number + 37) / 25));
}

// Ignores repeated values, since the first value of some fields is stored in two objects.
void TagReader::Add(const XStr &name, const XStr &value)
{
    const XStr field = name == L"Description" ? L"Comment" : FieldOfCommonName(name);
    if (value.IsEmpty() || XStrList(Tags.GetValue(field), L"\r").Find(value))
        return;
    // A file may have a rating in more than one form; the first one read is kept.
    if (!field.Equals(L"Rating", true) && field != PlayerRating)
        AddReadValue(Tags, field, value);
    else if (!Tags.Contains(L"Rating"))
        Tags.Add(L"Rating", field == PlayerRating ? ReadPlayerRating(value) : ReadRating(value));
}

}   // namespace

bool ReadASFTags(XMediaFile &file, NTag &tags, bool &hasTimedLyrics)
{
    constexpr size_t headerStart = ASF::GUIDSize + 14;   // with a size, a count and two reserved bytes
    constexpr uint64_t maxHeaderSize = 256 << 20;
    uint8_t start[headerStart];
    if (!file.ReadAt(0, start, sizeof start))
        return false;
    const auto begin = static_cast<int64_t>(id3parser::tagSize(start));
    if (begin > 0 && !file.ReadAt(begin, start, sizeof start))
        return false;
    // Another format is no damage, so the result is true and the tags stay as they were.
    if (std::memcmp(start, ASF::Header.data(), ASF::GUIDSize) != 0)
        return true;
    const uint64_t statedSize = ReadLittleEndian<uint64_t>(&start[ASF::GUIDSize]);
    const uint64_t size = std::min({statedSize, maxHeaderSize, static_cast<uint64_t>(file.GetSize())});
    // The stated size includes the 30 bytes already read. The inner minimum makes the difference 0
    // for a smaller size, instead of letting it wrap around.
    XMem header(size - std::min<uint64_t>(size, headerStart));
    TagReader reader;
    // A header that is cut off or above the limit counts as damaged, but the buffer is still
    // searched for tags.
    reader.IsDamaged =
        !file.ReadAt(begin + static_cast<int64_t>(headerStart), header.data(), header.size()) ||
        size != statedSize;
    // The order matters: the first value of a field is in one of the first two objects, further ones are in
    // the last.
    for (const std::string_view id : {DescriptionId, ExtendedDescriptionId, MetadataLibraryId})
        reader.ReadObjects(HeaderReader(header), id);
    hasTimedLyrics = reader.HasTimedLyrics;
    tags = std::move(reader.Tags);
    // An index of 4 becomes track 5, unless a regular track number was found.
    if (!reader.TrackIndex.IsEmpty() && !tags.Contains(L"Track"))
        tags.Add(L"Track", XStr::FromInt64(reader.TrackIndex.ToInt64() + 1));
    JoinTotals(tags);
    return !reader.IsDamaged;
}
