/*
 * Cuts lines from the front of a buffer, which holds either a text file or the output of a pipe.
 * DecodeTextLines detects the encoding once and calls TakeTextLine until nothing is left; that
 * gathers the raw units of a line through TakeUnits before decoding them.
 */
#include "core/text/text_lines.h"

#include "core/text/text_tools.h"

#include <cstring>

template <class Unit>
static Unit TakeUnit(std::string_view &rest)
{
    // Copied with memcpy because the bytes may not be aligned for Unit. The caller checks that
    // enough are left.
    Unit unit;
    std::memcpy(&unit, rest.data(), sizeof unit);
    rest.remove_prefix(sizeof unit);
    return unit;
}

// Returns whether the line had a line end. A carriage return at the end of the file doesn't count.
template <class Unit>
static bool TakeUnits(std::string_view &rest, std::basic_string<Unit> &units)
{
    while (rest.size() >= sizeof(Unit)) {
        const Unit unit = TakeUnit<Unit>(rest);
        if (unit == '\n')
            return true;
        if (unit == '\r' && rest.size() >= sizeof(Unit)) {
            // Looks ahead in a copy, so that a unit other than a line feed stays in rest for the
            // next line.
            std::string_view next = rest;
            if (TakeUnit<Unit>(next) == '\n')
                rest = next;
            return true;
        }
        if (unit != 0 && unit != '\r')
            units += unit;
    }
    rest = {};
    return false;
}

bool TakeTextLine(std::string_view &rest, bool utf16, bool utf8, XStr &line)
{
    if (utf16) {
        std::u16string units;
        const bool ended = TakeUnits(rest, units);
        std::erase(units, u'\uFEFF');
        line = XStr::FromUTF16(units);
        return ended || !units.empty();
    }
    std::string bytes;
    const bool ended = TakeUnits(rest, bytes);
    while (utf8 && bytes.starts_with("\xEF\xBB\xBF"))
        bytes.erase(0, 3);
    line = utf8 ? XStr::FromUTF8(bytes) : XStr::FromAnsi(bytes);
    return ended || !bytes.empty();
}

XStrList DecodeTextLines(const XMem &text)
{
    std::string_view rest = AsText(text);
    const bool utf16 = rest.starts_with("\xFF\xFE");
    // FromUTF8 stops at an invalid sequence, so the bytes then come back shorter.
    const bool utf8 = XStr::FromUTF8(rest).ToUTF8() == rest;
    XStrList lines;
    for (XStr line; TakeTextLine(rest, utf16, utf8, line);)
        lines.Add(line);
    return lines;
}

XStrList TakePipeLines(std::string &text, bool ended)
{
    if (ended)
        text += '\n';
    XStrList lines;
    size_t start = 0;
    for (size_t end; (end = text.find_first_of("\r\n", start)) != text.npos; start = end + 1)
        if (end > start)
            lines.Add(PathFromOS(std::string_view(text).substr(start, end - start)));
    // From "a\r\nb", "a" is returned and "b" stays for the next call; the empty piece between CR
    // and LF is skipped.
    text.erase(0, start);
    return lines;
}
