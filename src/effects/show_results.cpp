/*
 * Shows a batch's collected results once the batch has ended. Set reacts to that one property: it
 * has the derived class read the results from the batch folder, copies them to a temporary text
 * file and opens that, or reports its path if it cannot be opened.
 */
#include "effects/show_results.h"

#include "core/desktop.h"
#include "core/file.h"
#include "core/files.h"
#include "core/folders.h"
#include "core/waits.h"
#include "engine/batch.h"

namespace
{

XMem Load(const XStr &path)
{
    XMem bytes;
    XFile::LoadFile(path, bytes);
    return bytes;
}

}   // namespace

bool clDSP_ShowResults::Set(std::wstring_view name, STModuleValue &value)
{
    if (name != L"BatchEndConversion")
        return clDSP::Set(name, value);
    const XMem results = ReadResults(GetBatchFolder(static_cast<uint32_t>(value.InValue)));
    XTempFile text("vlm", ".txt");
    if (!XFile::WriteFileAtomic(text, results.data(), results.size()))
        return Fail(L"Error writing to file '" + text + L"' : " + GetLastErrorText());
    if (OpenURL(text)) {
        KL::abortableSleep(5);   // in which the program that shows it has read it
        return true;
    }
    StdReportInfo(L"The results are in '" + text + L"'.", report_);
    // The user may open the reported file at any later time, so it has to outlive this call.
    text.Clear();
    return true;
}

// The rows of a table have their titles in a file of their own.
XMem clDSP_AudioInfoShowResults::ReadResults(const XStr &batchFolder) const
{
    XMem results = Load(batchFolder + L"AudioInfoShowResults.txt");
    const XStr titlePath = batchFolder + L"AudioTabTitles.txt";
    // Without a title file the results are shown unchanged, with no header put in front.
    if (!FileExists(titlePath))
        return results;
    XFile file;
    XStrList titles;
    if (file.OpenRead(titlePath))
        for (XStr title; file.ReadLine(title, true, false);)
            titles.Add(title);
    // The header goes in as raw UTF-16 bytes, so the rows must have the same encoding. Titles A
    // and B give 6 code units with the byte order mark, tab and line break, hence 12 bytes.
    const std::u16string header = (L"\uFEFF" + titles.Join(L"\t") + L"\r\n").ToUTF16();
    const auto *const bytes = reinterpret_cast<const uint8_t *>(header.data());
    results.insert(results.begin(), bytes, bytes + header.size() * sizeof header[0]);
    return results;
}

XMem clDSP_CalcAudioCRCShowResults::ReadResults(const XStr &batchFolder) const
{
    return Load(batchFolder + L"CalculateAudioCRC.txt");
}
