#include "tasks/reports/show_results.h"

#include "core/clock.h"
#include "core/desktop.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "engine/batch.h"
#include "platform/folders.h"

// The application's temporary folder goes when it quits, which may be before a viewer has opened the file.
// These go when the user logs out, or after a day.
static XStr NewResultsPath()
{
    constexpr uint64_t ticksPerDay = 86400ull * 10'000'000;
    const XStr folder = PathFromOS(RuntimeFolder()) + L"vellumsong-results/";
    CreateFolderPath(folder, 0700);
    for (XFindFile file(L"vlm-*.txt", folder); file.FindNext();)
        if (file.GetModifiedTime() + ticksPerDay < GetTimeTicks())
            DeleteFile(file);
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
    const XStr text = NewResultsPath();
    if (!XFile::WriteFileAtomic(text, results.data(), results.size()))
        return Fail(L"Error writing to file '" + text + L"' : " + GetLastErrorText());
    if (!OpenURL(text))
        StdReportInfo(L"The results are in '" + text + L"'.", report_);
    return true;
}

// The rows of a table have their titles in a file of their own.
bool clDSP_AudioInfoShowResults::ReadResults(const XStr &batchFolder, XMem &results) const
{
    if (!XFile::LoadFile(batchFolder + L"AudioInfoShowResults.txt", results))
        return false;
    const XStr titlePath = batchFolder + L"AudioTabTitles.txt";
    if (!FileExists(titlePath))
        return true;
    XFile file;
    XStrList titles;
    if (!file.OpenRead(titlePath))
        return false;
    for (XStr title; file.ReadLine(title, true, false);)
        titles.Add(title);
    const std::u16string header = (L"\uFEFF" + titles.Join(L"\t") + L"\r\n").ToUTF16();
    const auto *const bytes = reinterpret_cast<const uint8_t *>(header.data());
    results.insert(results.begin(), bytes, bytes + header.size() * sizeof header[0]);
    return true;
}

bool clDSP_CalcAudioCRCShowResults::ReadResults(const XStr &batchFolder, XMem &results) const
{
    return XFile::LoadFile(batchFolder + L"CalculateAudioCRC.txt", results);
}
