#include "formats/aiff/text_chunks.h"

#include "core/byte_order.h"
#include "core/text/text_tools.h"
#include "tags/common_names.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <ctime>

static constexpr struct {
    std::string_view Chunk;
    const wchar_t *Field;
} TextChunks[] = {{"NAME", L"Title"},
                  {"AUTH", L"Artist"},
                  {"(c) ", L"Copyright"},
                  {"ANNO", L"Comment"},
                  {"COMT", L"Comment"}};

// A COMT chunk is a list of comments. Each begins with the time when it was written, the number of a marker
// or 0, and its length.
static constexpr std::string_view CommentList = "COMT";
static constexpr size_t CommentHeader = 8, CommentLength = 6;   // the latter is an offset in that header

static const wchar_t *FieldOf(const ChunkFile &file, const Chunk &chunk)
{
    const auto row =
        std::ranges::find_if(TextChunks, [&](const auto &row) { return file.Is(chunk, row.Chunk); });
    return row == std::end(TextChunks) ? nullptr : row->Field;
}

// Whether a text that isn't UTF-8 is in Mac Roman, as old Macintosh programs wrote it, and not in
// Windows-1252. The former has most accented letters below 0xA0, where the latter has mainly punctuation,
// which stands before or after a word. The small accented letters of the latter are at the end.
static bool IsMacRoman(std::string_view text)
{
    // In Windows-1252, these bytes stand for the following characters.
    constexpr std::string_view withinWords = "\x92\x9C\xB4\xB7";           // "’œ´·"
    constexpr std::string_view afterWords = "\x85\x94\x99";                // "…”™"
    constexpr std::string_view beforeWords = "\x8C\x91\x93\x95\x96\x97";   // "Œ‘“•–—"
    constexpr char lowQuote = '\x84', euro = '\x80';
    constexpr uint8_t firstByte = 0x80, firstSign = 0xA0, firstSmallLetter = 0xDF;
    const auto isIn = [text](size_t at, char first, char last) {
        return at < text.size() && text[at] >= first && text[at] <= last;
    };
    bool isFound = false;
    for (size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<uint8_t>(text[i]);
        const auto isOneOf = [c = text[i]](std::string_view list) { return list.find(c) != list.npos; };
        const bool followsLetter = i > 0 && isIn(i - 1, 'a', 'z'), precedesLetter = isIn(i + 1, 'a', 'z');
        if ((byte >= firstSmallLetter && (followsLetter || precedesLetter)) || text[i] == lowQuote)
            return false;
        if (byte < firstByte || isOneOf(withinWords) ||
            (text[i] == euro && !followsLetter && !precedesLetter))
            continue;
        if (byte >= firstSign || isOneOf(afterWords))
            isFound |= followsLetter && precedesLetter;
        else if (isOneOf(beforeWords))
            isFound |= followsLetter && !isIn(i + 1, 'A', 'Z');
        else
            isFound = true;
    }
    return isFound;
}

static XStr DecodeText(std::span<const uint8_t> bytes)
{
    constexpr std::wstring_view macRoman =   // from 0x80
        L"ÄÅÇÉÑÖÜáàâäãåçéèêëíìîïñóòôöõúùûü†°¢£§•¶ß®©™´¨≠ÆØ∞±≤≥¥µ∂∑∏π∫ªºΩæø"
        L"¿¡¬√ƒ≈∆«»…\u00A0ÀÃÕŒœ–—“”‘’÷◊ÿŸ⁄€‹›ﬁﬂ‡·‚„‰ÂÊÁËÈÍÎÏÌÓÔ\uF8FFÒÚÛÙıˆ˜¯˘˙˚¸˝˛ˇ";
    const std::string_view text = AsText(bytes).substr(0, AsText(bytes).find('\0'));
    XStr decoded = DecodeTagText(text);
    if (decoded != XStr::FromAnsi(text) || !IsMacRoman(text))
        return decoded;
    for (size_t i = 0; i < text.size(); ++i)
        if (const auto byte = static_cast<uint8_t>(text[i]); byte >= 0x80)
            decoded[i] = macRoman[byte - 0x80];
    return decoded;
}

static XStrList ReadComments(std::span<const uint8_t> list)
{
    XStrList comments;
    for (list = list.subspan(std::min<size_t>(list.size(), 2)); list.size() > CommentHeader;) {
        const size_t length = ReadBigEndian(&list[CommentLength], 2);
        list = list.subspan(CommentHeader);
        comments.Add(DecodeText(list.first(std::min(length, list.size()))));
        list = list.subspan(std::min(length + length % 2, list.size()));
    }
    return comments;
}

static XMem MakeCommentList(std::string_view comment)
{
    constexpr int64_t secondsFrom1904To1970 = 2'082'844'800;
    XMem list;
    AppendBigEndian(list, 1, 2);
    AppendBigEndian(list, static_cast<uint64_t>(std::time(nullptr) + secondsFrom1904To1970), 4);
    AppendBigEndian(list, 0, 2);
    AppendBigEndian(list, comment.size(), 2);
    list.insert(list.end(), comment.begin(), comment.end());
    list.resize(list.size() + comment.size() % 2);
    return list;
}

static bool ReadTexts(const ChunkFile &file, const Chunk &chunk, XStrList &texts)
{
    constexpr uint64_t maxLength = 1 << 20;
    XMem bytes;
    if (chunk.Length > maxLength || !file.Read(chunk, bytes))
        return false;
    if (file.Is(chunk, CommentList))
        texts = ReadComments(bytes);
    else
        texts.Add(DecodeText(bytes));
    return true;
}

void ReadTextChunks(const ChunkFile &file, NTag &tags)
{
    NTag found;
    for (const Chunk &chunk : file.Chunks) {
        const wchar_t *const field = FieldOf(file, chunk);
        XStrList texts;
        if (!field || !ReadTexts(file, chunk, texts))
            continue;
        for (const XStr &text : texts)
            if (!text.IsEmpty())   // a file can have several annotations
                AddReadValue(found, field, found.Contains(field) ? text : SplitFieldValues(field, text));
    }
    tags.MergeMoveFrom(found, false);
}

bool ChangeTextChunks(ChunkFile &file, const NTag &tags, const XStrList &removed)
{
    for (int64_t index = std::ssize(file.Chunks); index-- > 0;) {
        const wchar_t *const field = FieldOf(file, file.Chunks[index]);
        if (!field || !(tags.Contains(field) || removed.Find(field, true)))
            continue;
        const STInternalTag *const element = tags.Find(field);
        const XStr value = element ? JoinFieldValues(*element) : XStr();
        XStrList old, changed;
        changed.Add(value);
        if (!ReadTexts(file, file.Chunks[index], old))
            return false;
        const std::string text = value.ToUTF8();
        const bool isFirst = index == file.IndexOf(file.Chunks[index].Id),
                   isList = file.Is(file.Chunks[index], CommentList);
        // A comment that is too long for its list is only in the ID3 chunk.
        if (text.empty() || !isFirst || (isList && text.size() > UINT16_MAX))
            file.Remove(index);
        else if (old != changed)
            file.Replace(index, file.Make(file.Chunks[index].Id,
                                          isList ? MakeCommentList(text) : XMem(text.begin(), text.end())));
    }
    return true;
}

void RemoveTextChunks(ChunkFile &file)
{
    for (int64_t index = std::ssize(file.Chunks); index-- > 0;)
        if (FieldOf(file, file.Chunks[index]))
            file.Remove(index);
}
