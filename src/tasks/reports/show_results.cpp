#include "tasks/reports/show_results.h"

#include "core/clock.h"
#include "core/desktop.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "engine/batch.h"
#include "platform/folders.h"
#include "tasks/reports/calculate_crc.h"

#include <algorithm>
#include <cstring>
#include <functional>

// The application's temporary folder is deleted when it quits, which may be before a viewer has opened the
// file. Files in this folder are deleted when the user logs out, or after a day.
static XStr NewResultsPath()
{
    constexpr uint64_t ticksPerDay = 86400ull * 10'000'000;
    const XStr folder = PathFromOS(RuntimeFolder()) + L"vellumsong-results/";
    (void)CreateFolderPath(folder, 0700);   // writing the results reports the failure
    for (XFindFile file(L"vlm-*.txt", folder); file.FindNext();)
        if (file.GetModifiedTime() + ticksPerDay < GetTimeTicks())
            (void)DeleteFile(file);   // the next results try again
    return folder + L"vlm-" + MakeUniqueTag() + L".txt";
}

bool clDSP_ShowResults::Set(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::BatchEndConversion)
        return clDSP::Set(name, value);
    const XStr folder = GetBatchFolder(static_cast<uint32_t>(value.InValue));
    XMem results;
    if (!ReadResults(folder, results))
        return Fail(L"Error reading the results in '" + folder + L"' : " + GetLastErrorText());
    if (results.empty())
        return true;   // every source has failed, and said why
    const XStr text = NewResultsPath();
    if (!XFile::WriteFileAtomic(text, results.data(), results.size()))
        return Fail(L"Error writing to file '" + text + L"' : " + GetLastErrorText());
    if (!OpenURL(text))
        StdReportInfo(L"The results are in '" + text + L"'.", report_);
    return true;
}

static XMem BytesOf(const std::u16string &text)
{
    const auto *const bytes = reinterpret_cast<const uint8_t *>(text.data());
    return {bytes, bytes + text.size() * sizeof text[0]};
}

// Sorts the parts that begin with the mark, since workers finish in any order. Numbers in the keys count as
// numbers.
static std::u16string SortParts(std::u16string_view text, std::u16string_view mark,
                                const std::function<XStr(std::u16string_view)> &keyOf)
{
    std::vector<std::pair<std::string, std::u16string_view>> parts;
    const size_t first = std::min(text.find(mark), text.size());
    for (size_t start = first, next; start < text.size(); start = next) {
        next = std::min(text.find(mark, start + 1), text.size());
        const std::u16string_view part = text.substr(start, next - start);
        parts.emplace_back(keyOf(part).ToUTF8(), part);
    }
    std::ranges::stable_sort(
        parts, [](const auto &a, const auto &b) { return strverscmp(a.first.c_str(), b.first.c_str()) < 0; });
    std::u16string sorted(text.substr(0, first));
    for (const auto &[key, part] : parts)
        sorted += part;
    return sorted;
}

// The column titles of a table are in a separate file.
bool clDSP_AudioInfoShowResults::ReadResults(const XStr &batchFolder, XMem &results) const
{
    if (!XFile::LoadFile(batchFolder + L"AudioInfoShowResults.txt", results))
        return false;
    std::u16string text(results.size() / sizeof(char16_t), u' ');
    std::memcpy(text.data(), results.data(), text.size() * sizeof text[0]);
    const XStr titlePath = batchFolder + L"AudioTabTitles.txt";
    if (!FileExists(titlePath)) {
        results = BytesOf(SortParts(text, u"\r\n\r\n=====",
                                    [](std::u16string_view section) { return XStr::FromUTF16(section); }));
        return true;
    }
    XFile file;
    XStrList titles;
    if (!file.OpenRead(titlePath))
        return false;
    for (XStr title; file.ReadLine(title, true, false);)
        titles.Add(title);
    size_t path = 0;
    (void)titles.Find(L"Path", false, &path);   // every row has one
    const std::u16string rows = SortParts(u"\r\n" + text, u"\r\n", [path](std::u16string_view row) {
        const XStrList cells(XStr::FromUTF16(row.substr(2)), L"\t");
        return path < cells.Count() ? cells[path] + cells[0] : cells[0];
    });
    results = BytesOf((L"\uFEFF" + titles.Join(L"\t")).ToUTF16() + rows);
    return true;
}

// Lines are sorted by file name, because workers finish in any order. The name is in the last column, after
// the mark of an error.
static std::string NameInLine(const std::string &line)
{
    static const std::string mark = XStr(DecodeErrorMark).ToUTF8();
    const size_t name = line.rfind('\t') + 1;
    return line.substr(line.compare(name, mark.size(), mark) == 0 ? name + mark.size() : name);
}

bool clDSP_CalcAudioCRCShowResults::ReadResults(const XStr &batchFolder, XMem &results) const
{
    constexpr std::string_view end = "\r\n";
    constexpr size_t titleLines = 2;
    if (!XFile::LoadFile(batchFolder + L"CalculateAudioCRC.txt", results))
        return false;
    const std::string_view text(reinterpret_cast<const char *>(results.data()), results.size());
    std::vector<std::string> lines;
    for (size_t start = 0, next; start < text.size(); start = next) {
        next = std::min(text.find(end, start), text.size() - end.size()) + end.size();
        lines.emplace_back(text.substr(start, next - start));
    }
    std::sort(lines.begin() + std::min(titleLines, lines.size()), lines.end(),
              [](const auto &a, const auto &b) {
                  return strverscmp(NameInLine(a).c_str(), NameInLine(b).c_str()) < 0;
              });
    results.clear();
    for (const std::string &line : lines)
        results.insert(results.end(), line.begin(), line.end());
    return true;
}
