/*
 * Converts the contents of single ID3v2 frames to texts, URLs and pictures, and back. Reading cuts
 * zero-terminated texts from the front of a span that shrinks with each one, so the parts must be
 * taken in the order in which they are stored. The texts of a frame share one decoder, since a
 * byte order found in one also applies to the next. Whether texts are in Shift-JIS is decided for
 * a whole list of frames, and must be marked before they are read.
 */
#include "tags/id3/frames.h"

#include "core/text/text_tools.h"
#include "images/image_info.h"
#include "tags/shift_jis.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <cstdio>

namespace id3parser
{

namespace
{

using Bytes = std::span<const uint8_t>;

constexpr size_t MaxTexts = 1025;   // frames with more texts are treated as damaged
constexpr uint8_t LastPictureType = 20;
constexpr uint8_t Latin1 = 0, UTF16 = 1, UTF16BigEndian = 2, UTF8 = 3;

bool IsWide(uint8_t encoding)
{
    return encoding == UTF16 || encoding == UTF16BigEndian;
}

// Whether an empty text ends with a single zero, as some programs write it, before one in UTF-16.
bool HasShortEnd(Bytes bytes)
{
    // True for a zero followed by FF FE or FE FF: only these two pairs give FE with "and" and FF
    // with "or".
    return bytes.size() > 2 && bytes[0] == 0 && (bytes[1] & bytes[2]) == 0xFE &&
           (bytes[1] | bytes[2]) == 0xFF;
}

// Removes the first text and its terminating zero from the bytes, and returns the text.
Bytes TakeText(Bytes &bytes, uint8_t encoding)
{
    // With a short end, a unit of two bytes would swallow half of the next byte order mark and
    // shift all that follows.
    const size_t unit = IsWide(encoding) && !HasShortEnd(bytes) ? 2 : 1;
    size_t length = 0;
    // A text without a terminating zero extends to the end. An odd last byte in UTF-16 is dropped.
    while (length + unit <= bytes.size() && (bytes[length] || (unit == 2 && bytes[length + 1])))
        length += unit;
    const Bytes text = bytes.first(std::min(length, bytes.size()));
    bytes = bytes.subspan(std::min(length + unit, bytes.size()));
    return text;
}

bool IsPicture(Bytes bytes)
{
    return XImageInfo(bytes).HasSignature();
}

// Use one decoder for each frame and decode its texts in order, because the byte order carries
// over.
class TextDecoder
{
public:
    explicit TextDecoder(uint8_t encoding, bool isInShiftJIS = false)
        : encoding_(encoding), bigEndian_(encoding == UTF16BigEndian), isInShiftJIS_(isInShiftJIS)
    {
    }

    XStr Decode(Bytes bytes)
    {
        if (IsWide(encoding_))
            return DecodeWide(bytes);
        if (isInShiftJIS_)
            return FromShiftJIS(AsText(bytes));
        const bool isShiftJIS = encoding_ == Latin1 && IsShiftJIS(AsText(bytes));
        return encoding_ == UTF8 || isShiftJIS ? DecodeTagText(AsText(bytes)) : XStr::FromAnsi(AsText(bytes));
    }

private:
    // Only the first text must have a byte order mark.
    XStr DecodeWide(Bytes bytes)
    {
        std::u16string units;
        for (size_t i = 0; i + 2 <= bytes.size(); i += 2)
            units.push_back(static_cast<char16_t>(bytes[i] | bytes[i + 1] << 8));
        // The units were read as little-endian, so a big-endian mark appears as 0xFFFE. The bytes
        // FE FF 00 41 become 0xFFFE and 0x4100; without the mark and with swapped bytes, 0x0041
        // remains, an "A".
        const bool marked = !units.empty() && (units[0] == 0xFEFF || units[0] == 0xFFFE);
        if (marked) {
            bigEndian_ = units[0] == 0xFFFE;
            units.erase(0, 1);
        }
        if (bigEndian_)
            for (char16_t &unit : units)
                unit = static_cast<char16_t>(unit << 8 | unit >> 8);
        return XStr::FromUTF16(units);
    }

    uint8_t encoding_;
    bool bigEndian_;
    bool isInShiftJIS_;
};

bool IsLatin1(const XStr &text)
{
    // Excludes 0x80 to 0x9F, where Windows-1252 and Latin-1 differ.
    return std::ranges::all_of(text, [](wchar_t c) { return c < 0x80 || (c >= 0xA0 && c <= 0xFF); });
}

// Appends a text with its terminating zero.
void AppendText(XMem &out, uint8_t encoding, const XStr &text)
{
    if (encoding == UTF16) {
        // Each text gets its own mark, and the low byte comes first. An empty text is FF FE 00 00.
        for (const char16_t unit : u'\xFEFF' + text.ToUTF16() + u'\0') {
            out.push_back(static_cast<uint8_t>(unit));
            out.push_back(static_cast<uint8_t>(unit >> 8));
        }
        return;
    }
    std::ranges::copy(encoding == Latin1 ? text.ToAnsi() : text.ToUTF8(), std::back_inserter(out));
    out.push_back(0);
}

// URLs are always Latin-1. Other characters are percent-encoded.
void AppendUrl(XMem &out, const XStr &url)
{
    for (const wchar_t c : url) {
        if (c <= 0xFF) {
            out.push_back(static_cast<uint8_t>(c));
            continue;
        }
        for (const char byte : XStr(std::wstring(1, c)).ToUTF8()) {
            char escape[4];
            // "€" becomes "%E2%82%AC". Without the cast, a negative char would be extended to more
            // than two digits. The fourth byte holds the zero of snprintf, which isn't copied.
            std::snprintf(escape, sizeof escape, "%%%02X", static_cast<uint8_t>(byte));
            out.insert(out.end(), escape, escape + 3);
        }
    }
}

}   // namespace

bool hasLanguage(uint32_t id)
{
    return id == frameId("COMM") || id == frameId("USLT");
}

// Programs that wrote Shift-JIS did so in all frames. One text with kana is enough to recognise it.
void markShiftJIS(std::vector<frame> &frames)
{
    const auto isText = [](const frame &item, int minKana) {
        const bool isLatin1 =
            (item.id >> 24 == 'T' || hasLanguage(item.id)) && !item.data.empty() && item.data[0] == Latin1;
        return isLatin1 && IsShiftJIS(AsText(Bytes(item.data).subspan(1)), minKana);
    };
    constexpr int surely = 2;
    // Once one text has enough kana, the others are tested without requiring any, so that titles
    // in kanji alone are marked too.
    if (std::ranges::any_of(frames, [&](const frame &item) { return isText(item, surely); }))
        for (frame &item : frames)
            item.isInShiftJIS = isText(item, 0);
}

std::vector<XStr> getTexts(const frame &item, bool keepsEmpty)
{
    // The encoding byte, followed in some frames by three letters for the language.
    const size_t header = hasLanguage(item.id) ? 4 : 1;
    if (item.data.size() <= header || item.data[0] > UTF8)
        return {};
    TextDecoder decoder(item.data[0], item.isInShiftJIS);
    std::vector<XStr> texts;
    for (Bytes rest = Bytes(item.data).subspan(header); !rest.empty();) {
        XStr text = decoder.Decode(TakeText(rest, item.data[0]));
        // The first text stays even if it is empty, because it may be a description: the value
        // after it must keep its index.
        if (texts.empty() || keepsEmpty || !text.IsEmpty())
            texts.push_back(std::move(text));
        if (texts.size() > MaxTexts)
            return {};
    }
    return texts;
}

frame makeTextFrame(uint32_t id, textEncoding encoding, const std::vector<XStr> &texts)
{
    // Unknown skips the test for Latin-1, so other characters don't turn these texts into UTF-16.
    // Otherwise one such character changes the encoding of all texts, which share a single
    // encoding byte.
    if (encoding == textEncoding::Unknown)
        encoding = textEncoding::Latin1;
    else if (encoding == textEncoding::Latin1 && !std::ranges::all_of(texts, IsLatin1))
        encoding = textEncoding::UTF16;
    frame made{id, {static_cast<uint8_t>(encoding)}};
    if (hasLanguage(id))
        std::ranges::copy(std::string_view("eng"), std::back_inserter(made.data));
    for (const XStr &text : texts)
        AppendText(made.data, made.data[0], text);
    return made;
}

XStr getUrl(const frame &item)
{
    return XStr::FromAnsi(AsText(item.data));
}

XStr getUserUrl(const frame &item)
{
    if (item.data.empty() || item.data[0] > UTF8)
        return {};
    Bytes rest = Bytes(item.data).subspan(1);
    // Only the description has the encoding of the frame; the URL after it is read as single
    // bytes.
    TakeText(rest, item.data[0]);
    return XStr::FromAnsi(AsText(rest));
}

frame makeUrlFrame(uint32_t id, const XStr &url)
{
    frame made{id, {}};
    AppendUrl(made.data, url);
    return made;
}

frame makeUserUrlFrame(textEncoding encoding, const XStr &description, const XStr &url)
{
    // The description ends with its zero, so the URL can follow directly.
    frame made = makeTextFrame(frameId("WXXX"), encoding, {description});
    AppendUrl(made.data, url);
    return made;
}

// Returns the bytes of the picture in a frame that lacks the description or a part of its end, or that was
// copied unchanged from an ID3v2.2 tag.
static std::optional<picture> FindPicture(Bytes frame, Bytes afterType, int type)
{
    constexpr size_t oldHeader = 5;   // with three letters for the format, and the type
    Bytes afterDescription = frame.subspan(std::min(oldHeader, frame.size()));
    const Bytes afterOldType = afterDescription;
    (void)TakeText(afterDescription, frame[0]);
    const int oldType = frame.size() > oldHeader ? frame[oldHeader - 1] : 0;
    // Tries the old layout with and without a description, then the current one without it. The
    // second offset skips a byte left over from an incomplete end. A signature is required, since
    // these positions are guesses.
    for (const auto &[bytes, typeOfBytes] :
         {std::pair(afterDescription, oldType), {afterOldType, oldType}, {afterType, type}})
        for (const size_t end : {0, 1})
            if (bytes.size() > end && typeOfBytes <= LastPictureType && IsPicture(bytes.subspan(end)))
                return picture{typeOfBytes, {}, bytes.subspan(end)};
    return {};
}

std::optional<picture> pictureInfo(const frame &item)
{
    if (item.opaque || item.data.empty() || item.data[0] > UTF8)
        return {};
    const uint8_t encoding = item.data[0];
    Bytes rest = Bytes(item.data).subspan(1);
    // The MIME type ends with a single zero, even if the description is in UTF-16.
    const std::string_view mimeType = AsText(TakeText(rest, Latin1));
    if (rest.empty() || mimeType == "-->")   // contains only a link to a picture
        return {};
    const int type = rest[0] <= LastPictureType ? rest[0] : 0;
    const Bytes afterType = rest.subspan(1);
    rest = afterType;
    const Bytes description = TakeText(rest, encoding);
    // If the search finds nothing either, the bytes are still returned, so pictures of
    // unrecognised formats aren't lost.
    if (!IsPicture(rest))
        if (const std::optional<picture> found = FindPicture(item.data, afterType, type))
            return found;
    if (rest.empty())
        return {};
    return picture{type, TextDecoder(encoding).Decode(description), rest};
}

frame makePicture(const picture &given)
{
    const uint8_t encoding = IsLatin1(given.description) ? Latin1 : UTF16;
    const XImageInfo info(given.data);
    frame made{frameId("APIC"), {encoding}};
    // A format that isn't recognised is labelled as JPEG.
    AppendText(made.data, Latin1, XStr::FromAnsi(info.Type ? info.MimeType : "image/jpeg"));
    made.data.push_back(static_cast<uint8_t>(given.type));
    AppendText(made.data, encoding, given.description);
    // Must come last: no length is stored, and the reader takes all bytes up to the end of the
    // frame.
    made.data.insert(made.data.end(), given.data.begin(), given.data.end());
    return made;
}

}   // namespace id3parser
