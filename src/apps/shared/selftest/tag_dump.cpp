/*
 * Turns the tags, properties and length that a decoder reports into lines of text, and either
 * saves them or compares them with a saved list. Both commands start with ReadAudioFile, which
 * fills one list of lines for each section. ReadTagsCommand writes these lists, while
 * TestTagsCommand parses a text file into the same structure with ReadExpected and compares
 * section by section.
 */
#include "apps/shared/selftest/tag_dump.h"

#include "core/files/file.h"
#include "core/files/read_errors.h"
#include "core/self_test.h"
#include "engine/module_lookup.h"

#include <algorithm>
#include <array>

namespace
{

// The position of a name is also the index into Sections: 0 for tags, 1 for properties, 2 for
// info. ReadAudioFile and TestTagsCommand use these numbers directly, so a new order has to be
// made there too.
constexpr const wchar_t *SectionNames[] = {L"[tags]", L"[props]", L"[info]"};
using Sections = std::array<XStrList, std::size(SectionNames)>;

XStrList DescribeElements(const XMem &blob)
{
    NTag tags;
    tags.FromRaw(blob);
    XStrList lines;
    for (const STInternalTag &element : tags.Tags) {
        XStr name = element.Name.Lower(), value = element.Value;
        // KeyOf takes the first "=" as the end of the name, so the name itself must not contain
        // one. "\r\n" is replaced before its single characters, so that "a\r\nb" becomes "a|b" and
        // not "a||b".
        name.Replace(L"=", L"_");
        for (const wchar_t *lineBreak : {L"\r\n", L"\n", L"\r"})
            value.Replace(lineBreak, L"|");
        if (!element.Data.empty())
            value = XStr::Printf(L"{binary: %llu bytes}", element.Data.size());
        lines.Add(name + L"=" + value);
    }
    return lines;
}

bool ReadAudioFile(const XStr &path, Sections &sections)
{
    clQxDecoder decoder;
    if (!LoadDecoderForFile(path, decoder, {})) {
        PrintLine(L"No matching decoder found");
        return false;
    }
    decoder.Set(Property::IgnoreRegistrySettings);   // the text must not depend on the user's settings
    STDecoderOpenRequest request;
    request.FileName = path;
    request.Flags =
        STDecoderOpenRequest::AudioInfo | STDecoderOpenRequest::IDTags | STDecoderOpenRequest::AudioProps;
    if (!decoder.Open(request)) {
        PrintLine(L"QxDecoder.Open failed");
        return false;
    }
    sections = {DescribeElements(request.TagData), DescribeElements(request.PropsData), {}};
    sections[2].Add(XStr::Printf(L"lengthms=%lld", request.Info.Lengthmsec));
    return true;
}

bool ReadExpected(XFile &file, Sections &sections)
{
    const bool utf16 = file.HasUTF16BOM();
    XStrList *section = nullptr;
    // ReadLine ends the loop both at the end of the file and on an error. The watch tells these
    // apart, so that a list that was only partly read doesn't pass.
    const ReadErrorWatch watch;
    for (XStr line; file.ReadLine(line, utf16, false);) {
        const auto *name = std::ranges::find(SectionNames, line);
        if (name != std::end(SectionNames)) {
            section = &sections[name - SectionNames];
        } else if (section && !line.IsEmpty() && !line.StartsWith(L"#")) {
            section->Add(line);
        } else if (!line.IsEmpty() && !line.StartsWith(L"#")) {
            PrintLine(L"Unexpected input:\n" + line);
            return false;
        }
    }
    if (watch.SawError())
        PrintLine(L"The text file can't be read");
    return !watch.SawError();
}

XStr KeyOf(const XStr &line)
{
    return line.Left(line.FindChar(L'='));
}

// Works in two passes: the first collects the names that have an identical line, the second
// reports the names without one. With "artist=A" and "artist=B" expected, an actual "artist=B"
// satisfies both. Actual lines that aren't expected are ignored.
bool CheckExpectedLines(const XStrList &expected, const XStrList &actual)
{
    XStrList matched;
    for (const XStr &line : expected)
        if (actual.Find(line))
            matched.Add(KeyOf(line));
    bool complete = true;
    for (const XStr &line : expected) {
        const XStr key = KeyOf(line);
        if (matched.Find(key))
            continue;
        complete = false;
        PrintLine(L"No match for:\n" + line);
        // A candidate only has to start with the name, so "title" also shows a "titlesort=" line.
        // An empty name would fit every line.
        for (const XStr &candidate : actual)
            if (!key.IsEmpty() && candidate.StartsWith(key))
                PrintLine(L" candidate: " + candidate);
    }
    return complete;
}

}   // namespace

int ReadTagsCommand(const XStr &audioPath, const XStr &textPath)
{
    // The audio is read first, so a decoder failure leaves the text file untouched.
    Sections sections;
    if (!ReadAudioFile(audioPath, sections))
        return -1;
    XFile file;
    if (!file.Create(textPath)) {
        PrintLine(L"Couldn't open text file for writing");
        return -1;
    }
    bool written = file.WriteUTF16BOM();
    for (size_t i = 0; i < sections.size(); ++i) {
        if (!sections[i].IsEmpty())
            written = written && file.WriteLineUTF16(SectionNames[i], true);
        for (const XStr &line : sections[i])
            written = written && file.WriteLineUTF16(line, true);
    }
    // Data may still be buffered, so a full disk may show only when the file is closed.
    if (written && file.Close())
        return 0;
    PrintLine(L"Couldn't write the text file");
    return -1;
}

int TestTagsCommand(const XStr &audioPath, const XStr &textPath)
{
    Sections actual, expected;
    if (!ReadAudioFile(audioPath, actual))
        return -1;
    XFile file;
    if (!file.OpenRead(textPath)) {
        PrintLine(L"Couldn't open text file for reading");
        return -1;
    }
    const bool isValid = ReadExpected(file, expected);
    bool matches = isValid;
    // The call stands before "&& matches", so that later sections are still checked and reported
    // after a mismatch.
    for (size_t i = 0; isValid && i < actual.size(); ++i)
        matches = CheckExpectedLines(expected[i], actual[i]) && matches;
    if (matches)
        return 0;
    PrintLine(L"=== INFO ===\n" + actual[2].Join(L"\n"));
    PrintLine(L"=== TAGS ===\n" + actual[0].Join(L"\n"));
    return -1;
}
