/*
 * Describes a source from its format, properties and tags, all of it in Begin. Without a batch the
 * text section goes straight to PrintReport; with one it is appended to a report that the workers
 * share, as a section or, with "tab", as a row. For a row, WriteRow loads the column titles that
 * earlier rows left in a second file, lets TableRow append the missing ones, and stores these
 * before the row itself. The title file has no protection of its own, so it must be used only
 * while the report is open.
 */
#include "tasks/reports/audio_info.h"

#include "audio/audio_texts.h"
#include "core/desktop.h"
#include "core/files/files.h"
#include "core/text/number_format.h"
#include "engine/batch.h"
#include "engine/queries/audio_properties.h"
#include "tags/cd_toc.h"
#include "tasks/reports/batch_report.h"

#include <algorithm>

namespace
{

XStr DescribeTrack(const TOCTRACK &track)
{
    if (track.TrackNumber == TOCTRACK::LeadOut)
        return L"Lead Out";
    return (track.IsData() ? L"Data Track " : L"Audio Track ") + XStr::FromInt64(track.TrackNumber);
}

XStr DescribeTOC(const XMem &bytes)
{
    constexpr int64_t framesPerSecond = 75;
    const TOC toc = CopyTOCClamped(TOCFromBytes(bytes));
    XStr text = XStr::Printf(L"CD Table of Contents: LBA FirstIndex: %d last Index: %d\r\n", toc.FirstTrack,
                             toc.LastTrack);
    // The loop below includes index "tracks", which is the lead-out. First track 1 and last track
    // 12 give 12 tracks in entries 0 to 11, and the lead-out in entry 12. The limit keeps the
    // index at 99 or below.
    const int tracks = std::min(toc.LastTrack - toc.FirstTrack + 1, 99);   // followed by the lead-out
    for (int i = 0; i <= tracks; ++i) {
        const int64_t address = toc.Tracks[i].GetAddress();
        text +=
            XStr::Printf(L"              Type: %s  LBA Address: %lld", DescribeTrack(toc.Tracks[i]), address);
        if (i < tracks) {
            // A track ends where the next entry begins, and addresses that run backwards count as
            // no length. From 150 to 4650 there are 4500 frames, which are 4500 * 1000 / 75 =
            // 60000 ms.
            const int64_t frames = std::max<int64_t>(toc.Tracks[i + 1].GetAddress() - address, 0);
            text += L"  Length: " + FormatDuration(frames * 1000 / framesPerSecond, 3);
        }
        text += L"\r\n";
    }
    return text;
}

XStr DescribeElement(const STInternalTag &element)
{
    if (element.Data.empty())
        return element.Value;
    if (element.Name.Equals(L"_cdtoc", true))
        return DescribeTOC(element.Data);
    // Other binary data is shown by its size and its first 20 bytes, with a dot for each byte that
    // is not printable ASCII.
    XStr text = XStr::Printf(L"DATA Length: %llu   ", element.Data.size());
    for (size_t i = 0; i < std::min<size_t>(element.Data.size(), 20); ++i)
        text +=
            element.Data[i] >= 32 && element.Data[i] <= 126 ? static_cast<wchar_t>(element.Data[i]) : L'.';
    return text;
}

XStr DescribeElements(const wchar_t *heading, const NTag &tags)
{
    XStr text;
    for (const STInternalTag &element : tags.Tags)
        text += L"\r\n    " + element.Name + L": " + DescribeElement(element);
    // Without elements the heading is left out, too.
    return text.IsEmpty() ? text : L"\r\n\r\n" + (heading + text);
}

// Removes the name of the medium that typically has this sample rate.
XStr FormatSampleRateOnly(uint32_t hertz)
{
    XStr rate, medium;
    FormatSampleRate(hertz).SplitAt(L"  (", rate, medium);
    return rate;
}

// A row of a table whose columns are shared by all workers.
class TableRow
{
public:
    // Works on its own list of titles, so that WriteRow can compare it with the stored one and
    // find what was added.
    explicit TableRow(const XStrList &titles) : titles_(titles) {}

    // The first value for a title wins, so a tag can't replace a value from AddAudioProperties.
    // New titles go to the end, because the cells of rows already written are matched to titles by
    // position alone.
    void SetIfEmpty(const XStr &title, const XStr &value)
    {
        // This is the index that a new title gets, and it has to stay as it is if Find has no
        // match.
        size_t column = titles_.Count();
        if (!titles_.Find(ReplaceCellSeparators(title), true, &column))
            titles_.Add(ReplaceCellSeparators(title));
        while (cells_.Count() <= column)
            cells_.Add({});
        if (cells_[column].IsEmpty())
            cells_[column] = ReplaceCellSeparators(value);
    }
    const XStrList &Titles() const { return titles_; }
    XStr Text() const { return cells_.Join(L"\t"); }

private:
    XStrList titles_;
    XStrList cells_;
};

void AddAudioProperties(TableRow &row, const STQxEncoderFluid &conversion, const XStr &dsdType)
{
    const XWaveFormat format(*conversion.Info);
    const int64_t length = conversion.Info->Lengthmsec;
    const int64_t size = GetFileSize(conversion.Source);
    const bool isDSD = !dsdType.IsEmpty();
    // The size as plain PCM: 176400 bytes per second for 180000 ms are 31752000 bytes. It is at
    // least the size of the file, so the compression can't exceed 100 percent. DSD counts as
    // uncompressed.
    const int64_t plainSize = isDSD ? size : std::max(format->nAvgBytesPerSec * length / 1000, size);
    const int64_t bitRate = isDSD ? DSDBitRate(dsdType) * format->nChannels : conversion.Info->bps;

    const XStr name = GetSourceNameForReport(conversion);
    // A plain path is shortened to the title of the file, since another column has the folder.
    // Other names, such as those of joined files, stay whole.
    row.SetIfEmpty(L"File Name", conversion.Source == name ? GetFileTitle(name) : name);
    row.SetIfEmpty(L"Length", FormatDuration(length, 2));
    row.SetIfEmpty(L"Channels", XStr::FromInt64(format->nChannels));
    row.SetIfEmpty(L"Sample Rate", isDSD ? dsdType : XStr::FromInt64(format->nSamplesPerSec) + L"Hz");
    row.SetIfEmpty(L"Sample Size", isDSD ? L"1 bit" : FormatBitDepth(format));
    row.SetIfEmpty(L"Bit Rate (kbps)", XStr::FromInt64(bitRate / 1000));
    row.SetIfEmpty(L"Size (Bytes)", FormatInteger(size, 0));
    row.SetIfEmpty(L"Uncompressed Size (Bytes)", FormatInteger(plainSize, 0));
    // Avoids a division by zero. 7938000 of 31752000 bytes give 25 percent. If the first row lacks
    // this column, a later row adds its title behind the others.
    if (size && plainSize)
        row.SetIfEmpty(
            L"Compression (% of Original)",
            FormatDecimal(static_cast<double>(size) * 100 / static_cast<double>(plainSize), 1, true, 0));
    row.SetIfEmpty(L"Type", GetFileTypeDescription(conversion.Source) + L"    [" +
                                GetFileExtension(conversion.Source) + L"]");
    row.SetIfEmpty(L"Path", GetParentFolder(conversion.Source));
}

bool AppendText(XFile &file, const XStr &text)
{
    // Invalid UTF-8 in a file name is represented by single surrogates, and editors reject files that contain
    // them.
    std::wstring valid = text.Text();
    // A wchar_t holds a whole code point here, so this leaves characters beyond 16 bits alone. It
    // must precede ToUTF16, which represents them by valid surrogate pairs.
    std::ranges::replace_if(
        valid, [](wchar_t c) { return c >= 0xD800 && c <= 0xDFFF; }, L'\uFFFD');
    const std::u16string units = XStr(valid).ToUTF16();
    return AppendBytes(file, units.data(), units.size() * sizeof units[0]);
}

}   // namespace

const EncoderDescription &clEncoder_AudioInfo::Describe() const
{
    static constexpr std::wstring_view flags[] = {
        Property::SendRawUnCompressed, Property::SendOverReplayGainTags, Property::DisableSameFolder,
        Property::DisableConvertToFolder, Property::NoMultiCPU};
    static constexpr EncoderDescription about = {
        .Extension = NoFileExtension, .Flags = flags, .RequiredEffect = L"_AudioInfoShowResults="};
    return about;
}

bool clEncoder_AudioInfo::Begin(STQxEncoderFluid &conversion)
{
    // MakeSection and WriteRow read both members, so they are filled before either is called.
    properties_.FromRaw(conversion.PropsData);
    tags_.FromRaw(conversion.TagData);
    if (!batchId_) {
        PrintReport(MakeSection(conversion), report_);
        return true;
    }
    XFile report;
    // The first step that fails ends the chain, and closing the report counts as a step. The error
    // text is fetched only after that.
    return (OpenBatchReport(report, batchId_, L"AudioInfoShowResults.txt") &&
            (options_.Contains(L"tab") ? WriteRow(report, conversion) : WriteSection(report, conversion)) &&
            report.Close()) ||
           Fail(L"Error writing to file '" + report.Path() + L"' : " + GetLastErrorText());
}

bool clEncoder_AudioInfo::WriteSection(XFile &report, const STQxEncoderFluid &conversion) const
{
    // The byte order mark belongs only at the start of the file. WriteRow writes none, because the
    // effect that shows the table puts one before the titles.
    return AppendText(report, (report.GetSize() == 0 ? L"\uFEFF" : L"") + MakeSection(conversion));
}

XStr clEncoder_AudioInfo::MakeSection(const STQxEncoderFluid &conversion) const
{
    const XWaveFormat format(*conversion.Info);
    // The effect that shows the report splits and sorts it at a blank line followed by "=====", so
    // this beginning can't be changed here alone.
    XStr text = L"\r\n\r\n========================================\r\nAudio Details for: " +
                GetSourceNameForReport(conversion);
    text += L"\r\n\r\nLength: " + FormatDuration(conversion.Info->Lengthmsec, 0);
    text += L"\r\nChannels: " + FormatChannels(format->nChannels);
    const XStr dsdType = properties_.GetValue(L"DSD Type");
    const bool isDSD = !dsdType.IsEmpty();
    text += L"\r\nSample Rate: " + (isDSD ? dsdType : FormatSampleRateOnly(format->nSamplesPerSec));
    text += L"\r\nSample Size: " + (isDSD ? XStr(L"1 bit") : FormatBitDepth(format));
    text += L"\r\nBit Rate: " +
            (isDSD ? FormatBitRate(DSDBitRate(dsdType) * format->nChannels, 0, 0)
                   : FormatBitRate(conversion.Info->bps, format->nChannels, format->nSamplesPerSec));
    if (options_.Contains(L"extensive"))
        text += DescribeElements(L"Audio Properties:", properties_) + DescribeElements(L"ID Tags:", tags_);
    return text + L"\r\n";
}

// The column titles are in a separate file, because later sources may add columns. Only the worker that has
// the report open uses that file.
bool clEncoder_AudioInfo::WriteRow(XFile &report, const STQxEncoderFluid &conversion) const
{
    XFile titleFile;
    if (!titleFile.OpenAlways(GetBatchFolder(batchId_) + L"AudioTabTitles.txt"))
        return false;
    XStrList titles;
    for (XStr title; titleFile.ReadLine(title, true, false);)
        titles.Add(title);

    TableRow row(titles);
    AddAudioProperties(row, conversion, properties_.GetValue(L"DSD Type"));
    // Elements with binary data get no column. Properties come before tags, so a property wins if
    // both have the same name.
    if (options_.Contains(L"extensive"))
        for (const NTag *elements : {&properties_, &tags_})
            for (const STInternalTag &element : elements->Tags)
                if (element.Data.empty())
                    row.SetIfEmpty(element.Name, element.Value);

    XStr added;
    // Titles are only ever appended, so those from the old count on are new: with 11 stored and 13
    // now, indexes 11 and 12 are written.
    for (size_t i = titles.Count(); i < row.Titles().Count(); ++i)
        added += row.Titles()[i] + L"\r\n";
    // The titles go first, so that a failure in between leaves a title without cells rather than
    // cells without a title. The line break precedes each row but the first, which leaves no empty
    // row at the end.
    return AppendText(titleFile, added) && titleFile.Close() &&
           AppendText(report, (report.GetSize() > 0 ? L"\r\n" : L"") + row.Text());
}
