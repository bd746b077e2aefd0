/*
 * Converts the texts of tags between their stored form, the editor's line and the bytes of files,
 * and answers questions about the characters and fields that case rules may touch. A carriage
 * return is the separator of values throughout, so the functions for line breaks and semicolons
 * must agree with SplitValues. Decoding and encoding belong together: EncodeTagText tries
 * DecodeTagText on its own result, and DecodeTagFieldName finishes with it. The functions keep no
 * state between calls.
 */
#include "tags/tag_text.h"

#include "core/text/text_tools.h"
#include "tags/shift_jis.h"
#include "tags/tag.h"

#include <algorithm>
#include <charconv>

void ConvertTagLineBreaks(std::wstring_view fieldName, XStr &value, bool toEditing, bool useBraces)
{
    const bool single = IsSingleValueTagField(fieldName);
    if (!toEditing) {
        if (!single) {
            value.Replace(L"; ", L"\r");
        } else if (useBraces) {
            value.Replace(L"{CR}", L"\r");
            value.Replace(L"{LF}", L"\n");
        }
        return;
    }
    // Both branches come before the replacements below, which would otherwise turn line feeds into
    // carriage returns that look like separators. With useBraces, "A\r\nB" has become "A{CR}{LF}B"
    // by then, and no real line break is left to replace.
    if (!single) {
        value.Replace(L"\r", L"; ");
    } else if (useBraces) {
        value.Replace(L"\r", L"{CR}");
        value.Replace(L"\n", L"{LF}");
    }
    // A "{rN}" that was typed into a text becomes a line break, too.
    value.Replace(L"\r\n", L"{rN}");
    // Pairs were replaced first, so each gives one carriage return. In the reverse order, "\r\n"
    // would end as two.
    value.Replace(L"\n", L"{rN}");
    value.Replace(L"{rN}", L"\r");
}

bool SplitsAtSemicolons(std::wstring_view fieldName)
{
    return IsOneOfNoCase(fieldName, {L"artist", L"genre", L"composer", L"style", L"album artist"});
}

XStr JoinFieldValues(const STInternalTag &field)
{
    XStr text = field.Value;
    // A title that is flagged as having several values is joined, too, although SplitFieldValues
    // won't split it again: "A\rB" is read back as "A; B".
    if (field.HasSeveralValues || SplitsAtSemicolons(field.Name))
        text.Replace(L"\r", L"; ");
    return text;
}

XStr SplitFieldValues(std::wstring_view fieldName, XStr text)
{
    if (SplitsAtSemicolons(fieldName))
        text.Replace(L"; ", L"\r");
    return text;
}

// "A\r\nB\rC" gives "A\r\nB" and "C". A separator at the end adds an empty value, but an empty
// text has no values at all.
XStrList SplitValues(std::wstring_view text)
{
    XStrList values;
    size_t start = 0;
    for (size_t at = 0; at < text.size(); ++at)
        if (text[at] == L'\r' && !text.substr(at + 1).starts_with(L'\n')) {
            values.Add(text.substr(start, at - start));
            start = at + 1;
        }
    if (!text.empty())
        values.Add(text.substr(start));
    return values;
}

void UseLineFeeds(XStr &text)
{
    // Pairs go first, or else "\r\n" would become two line feeds.
    text.Replace(L"\r\n", L"\n");
    text.Replace(L"\r", L"\n");
}

void NormalizeSpaces(XStr &text)
{
    constexpr std::wstring_view spaces =
        L"\u00A0\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200A\u202F\u205F\u3000";
    for (int64_t i = 0; i < text.Length(); ++i)
        if (spaces.find(text[static_cast<size_t>(i)]) != std::wstring_view::npos)
            text[static_cast<size_t>(i)] = L' ';
    // Trimming comes last, when special spaces at the ends have become ordinary ones.
    text.Trim();
}

static bool IsNotAscii(char c)
{
    // A char may be signed, and bytes beyond ASCII would then be negative without the cast.
    return static_cast<unsigned char>(c) >= 0x80;
}

// Fields of a fixed size may end within a character of UTF-8.
static bool IsStartOfCharacter(std::string_view bytes)
{
    const auto isContinuation = [](char c) { return (c & 0xC0) == 0x80; };
    // The bytes must not be empty. At most three can remain, as the longest character has four and
    // at least one is cut off.
    return bytes.size() < 4 && static_cast<unsigned char>(bytes[0]) > 0xC1 &&
           std::ranges::all_of(bytes.substr(1), isContinuation);
}

XStr DecodeTagText(std::string_view bytes)
{
    const std::string_view text = bytes.substr(0, bytes.find('\0'));
    if (std::ranges::none_of(text, IsNotAscii))
        return std::wstring(text.begin(), text.end());
    XStr decoded = XStr::FromUTF8(text);   // up to the first invalid character
    const std::string valid = decoded.ToUTF8();
    // The bytes C3 A9 C3 are read as "é", and the cut character at the end is dropped. "Caf"
    // followed by C3 isn't accepted as UTF-8, as nothing before the last byte shows that encoding;
    // it could be a letter of Windows-1252.
    const bool isUTF8 = valid == text || (std::ranges::any_of(valid, IsNotAscii) &&
                                          IsStartOfCharacter(text.substr(valid.size())));
    if (isUTF8)
        return decoded;
    return IsShiftJIS(text) ? FromShiftJIS(text) : XStr::FromAnsi(text);
}

bool MayHaveOtherEncoding(const XStr &text)
{
    constexpr std::wstring_view undefined = L"\x81\x8D\x8F\x90\x9D";
    int64_t inARow = 0, longest = 0;
    for (const wchar_t c : text) {
        inARow = c < 0x80 ? 0 : inARow + 1;
        longest = std::max(longest, inARow);
    }
    // Three characters beyond ASCII in a row are enough. The round trip rules out texts with
    // characters that Windows-1252 lacks, which can't have been decoded from it.
    return (longest > 2 || text.Text().find_first_of(undefined) != std::wstring::npos) &&
           XStr::FromAnsi(text.ToAnsi()) == text;
}

std::string EncodeTagText(const XStr &text)
{
    const std::string bytes = text.ToAnsi();
    // The text "Ã©" would be stored as C3 A9, which is read as "é", so it is written as UTF-8
    // instead. Characters that are lost in ToAnsi also fail the comparison.
    return DecodeTagText(bytes) == text ? bytes : text.ToUTF8();
}

static bool IsAllowedInFieldName(char c, char last = '}')
{
    return c >= ' ' && c <= last;
}

std::string EncodeTagFieldName(const XStr &name, bool encodesFirst, char last)
{
    std::string encoded;
    for (const char c : name.ToUTF8()) {
        const unsigned code = static_cast<unsigned char>(c);
        // The bytes of UTF-8 are encoded one by one: "é" becomes "%C3%A9". As each byte adds
        // something, the result is empty only before the first one.
        encoded += IsAllowedInFieldName(c, last) && !(encodesFirst && encoded.empty())
                       ? std::string(1, c)
                       : XStr::Printf(L"%%%02X", code).ToUTF8();
    }
    return encoded;
}

XStr DecodeTagFieldName(std::string_view bytes)
{
    std::string decoded;
    for (size_t i = 0; i < bytes.size(); i++) {
        unsigned code = 0;
        // Both hexadecimal digits must be present. A code for an allowed character is decoded only
        // at the start, where encodesFirst puts it: "%41b" becomes "Ab", but "b%41" stays. Zero is
        // not decoded, as DecodeTagText would end the name there.
        const bool isCode = bytes[i] == '%' && i + 2 < bytes.size() &&
                            std::from_chars(&bytes[i + 1], &bytes[i] + 3, code, 16).ptr == &bytes[i] + 3 &&
                            code != 0 && (i == 0 || !IsAllowedInFieldName(static_cast<char>(code)));
        decoded += isCode ? static_cast<char>(code) : bytes[i];
        i += isCode ? 2 : 0;
    }
    // Codes that don't form valid UTF-8 are taken as literal text, so "a%FF" keeps its percent
    // sign.
    const bool isUTF8 = XStr::FromUTF8(decoded).ToUTF8() == decoded;
    return DecodeTagText(isUTF8 ? decoded : bytes);
}

bool IsTagWordCharacter(wchar_t c)
{
    constexpr std::wstring_view separators =
        L"\r\n #-'/\\()[]~<>{}_&.@\"\u00A0\u00AB\u00BB\u2010\u2011\u2013\u2014\u201C\u201D\u201E\u3000";
    // All characters that aren't listed belong to words, including digits and commas. The
    // apostrophe is listed, so "don't" has two parts.
    return separators.find(c) == separators.npos;
}

bool HasWords(std::wstring_view fieldName)
{
    // clang-format off
    static constexpr std::wstring_view fields[] = {
        L"album", L"album artist", L"album artist sort", L"album sort", L"arranger", L"art director", L"artist",
        L"artist sort", L"band", L"category", L"chorus", L"comment", L"composer", L"composersort", L"conductor",
        L"conductorsort", L"content group", L"copyright", L"description", L"djmixer", L"engineer", L"ensemble",
        L"exectutive producer", L"genre", L"grouping", L"instrument", L"interpreted, remixed, or otherwise modified by",
        L"involved people", L"itunes grouping", L"keyword", L"keywords", L"label", L"liner notes", L"long description",
        L"lyricist", L"lyricist/text writer", L"mixer", L"mood", L"movement", L"movement name", L"musician credits",
        L"orchestra", L"organization", L"original album", L"original lyricist", L"original artist",
        L"original artist(s)/performer(s)", L"performer", L"period", L"producer", L"publisher", L"record company",
        L"remixer", L"set subtitle", L"soloist", L"soloists", L"soloistssort", L"sound engineer", L"style", L"subject",
        L"subtitle", L"title", L"title sort", L"track sub-title", L"tv show name", L"work", L"writer",
    };
    // clang-format on
    return XStr(fieldName).Contains(L"lyrics", true) ||
           std::ranges::any_of(
               fields, [fieldName](std::wstring_view field) { return WStrEqualNoCase(field, fieldName); });
}

std::vector<bool> FindWebAddresses(std::wstring_view text)
{
    constexpr std::wstring_view blanks = L" \r\n\t";
    std::vector<bool> marks(text.size());
    for (size_t start = 0, end; start < text.size(); start = end + 1) {
        end = std::min(text.find_first_of(blanks, start), text.size());
        // A word reaches from blank to blank and is marked as a whole, with any brackets or
        // punctuation attached to it.
        const XStr word = text.substr(start, end - start);
        if (word.Contains(L"://") || word.Contains(L"www.", true))
            std::fill_n(marks.begin() + static_cast<std::ptrdiff_t>(start), end - start, true);
    }
    return marks;
}
