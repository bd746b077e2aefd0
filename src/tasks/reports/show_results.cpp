#include "tasks/reports/show_results.h"

#include "core/desktop.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "engine/batch.h"

bool clDSP_ShowResults::Set(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::BatchEndConversion)
        return clDSP::Set(name, value);
    const XStr folder = GetBatchFolder(static_cast<uint32_t>(value.InValue));
    XMem results;
    if (!ReadResults(folder, results))
        return Fail(L"Error reading the results in '" + folder + L"' : " + GetLastErrorText());
    XTempFile text("vlm", ".txt");
    if (!XFile::WriteFileAtomic(text, results.data(), results.size()))
        return Fail(L"Error writing to file '" + text + L"' : " + GetLastErrorText());
    if (!OpenURL(text))
        StdReportInfo(L"The results are in '" + text + L"'.", report_);
    text.Clear();   // a viewer may be slow; the file goes with the application's temporary folder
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
