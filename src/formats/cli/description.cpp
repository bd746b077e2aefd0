/*
 * Loads an encoder's text description and answers questions about it. The constructor takes the
 * extension and program from the header and leaves the remaining lines in Lines, which the other
 * methods search for directives at each call. Limit and BitRateOf thus depend on the order of the
 * lines.
 */
#include "formats/cli/description.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/process/executable.h"

#include <algorithm>

CLIDescription::CLIDescription(const XStr &encoder)
{
    // If no folder has the file, Folder keeps the last one tried, so Path() still gives a name for
    // error messages.
    for (const XStr &folder : GetResourceFolders()) {
        Folder = AppendPathComponent(folder, encoder);
        if (FileExists(Path()))
            break;
    }
    XFile file;
    if (!file.OpenRead(Path()))
        return;
    for (XStr line; file.ReadLine(line, false, false);)
        Lines.Add(line);
    // Without the "[codec]" header, only the first line counts, as the extension; Program stays
    // empty.
    if (Lines.Count() < 3 || !Lines[0].Equals(L"[codec]", true)) {
        Extension = Lines.IsEmpty() ? XStr() : Lines[0];
        Lines.Clear();
        return;
    }
    Extension = Lines[1];
    Program = Lines[2];
    for (int header = 0; header < 3; ++header)
        Lines.RemoveAt(0);
}

XStr CLIDescription::Path() const
{
    return AppendPathComponent(Folder, L"encoder.txt");
}

XStrList CLIDescription::ValuesOf(const wchar_t *directive, size_t count) const
{
    XStrList values;
    size_t at;
    if (Lines.Find(directive, true, &at) && at + count < Lines.Count())
        for (size_t i = 1; i <= count; ++i)
            values.Add(Lines[at + i]);
    return values;
}

// The directives "[maxfreq]", "[minfreq]", "[forcefreq]" and so on limit a property to the number on the next
// line.
static uint32_t Bound(uint32_t value, const XStr &rule, uint32_t limit)
{
    return rule == L"max" ? std::min(value, limit) : rule == L"min" ? std::max(value, limit) : limit;
}

void CLIDescription::Limit(XWaveFormat &format) const
{
    // Directives apply in the order of their lines, each to the result of those before. With
    // "[maxfreq]" and 48000, a rate of 96000 becomes 48000 and 44100 stays. A missing or zero
    // number changes nothing.
    for (size_t i = 0; i < Lines.Count(); ++i) {
        const XStr directive = Lines[i].Lower();
        if (directive == L"[noallowfloat]")
            format.SetFormatTag(FormatTag::PCM);
        const auto limit = static_cast<uint32_t>(i + 1 < Lines.Count() ? Lines[i + 1].ToInt64() : 0);
        for (const wchar_t *rule : {L"max", L"min", L"force"}) {
            const auto is = [&](const wchar_t *property) {
                return limit > 0 && directive == XStr(L"[") + rule + property + L"]";
            };
            if (is(L"channels"))
                format.SetChannels(static_cast<uint16_t>(Bound(format->nChannels, rule, limit)));
            else if (is(L"bits"))
                format.SetBitsPerSample(static_cast<uint16_t>(Bound(format->wBitsPerSample, rule, limit)));
            else if (is(L"freq"))
                format.SetSamplesPerSec(Bound(format->nSamplesPerSec, rule, limit));
        }
    }
    // Runs after all directives, since they can leave float with too few bits: float limited to 24
    // bits becomes PCM.
    if (format.IsFloat() && format->wBitsPerSample < 32)
        format.SetFormatTag(FormatTag::PCM);
    if (!format.IsFloat() && format->wBitsPerSample > 32)
        format.SetBitsPerSample(32);
}

int64_t CLIDescription::BitRateOf(const XStr &command) const
{
    size_t at;
    // Entries are pairs of lines, a text and its bit rate, up to an empty line. The first text
    // contained wins, so "-b 32" placed before "-b 320" would match both.
    if (Lines.Find(L"[estimatesize]", true, &at))
        for (++at; at + 1 < Lines.Count() && !Lines[at].IsEmpty(); at += 2)
            if (command.Contains(Lines[at]))
                return Lines[at + 1].ToInt64();
    return 0;
}
