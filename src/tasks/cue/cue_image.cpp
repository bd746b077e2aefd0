#include "tasks/cue/cue_image.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "engine/batch.h"
#include "tasks/cue/cue_sheet.h"

XStr GetCueTrackPath(const XListElementValue &options, uint32_t batchId, int64_t track)
{
    XStr folder = options.Value(L"temp");
    if (folder.IsEmpty())
        folder = L"%tmp%";
    folder.Replace(L"%tmp%", GetTempFolder());
    return XStr::Printf(L"%sCueWriteTmp-%u-%lld.bin", EnsureTrailingSlash(folder), batchId, track);
}

void DeleteCueTracks(const XListElementValue &options, uint32_t batchId)
{
    for (int64_t track = 0; track <= MostCueTracks; ++track)
        DeleteFile(GetCueTrackPath(options, batchId, track));
}

const EncoderDescription &clEncoder_CUEImage::Describe() const
{
    static constexpr std::wstring_view flags[] = {Property::NoMultiCPU, Property::DisableSameFolder,
                                                  Property::DisableConvertToFolder};
    static constexpr ModuleOption options[] = {
        {L"Write Cue Sheet Format", L"CodecOptions\\CUESheetUTF8", {L"ANSI", L"UTF-8"}}};
    static constexpr EncoderDescription about = {
        .Extension = L".IGNORE", .Options = options, .Flags = flags, .BatchEffect = L"_CUEEncoder="};
    return about;
}

bool clEncoder_CUEImage::Begin(STQxEncoderFluid &fluid)
{
    if (!batchId_)
        return Fail(L"Not encoding part of Batch, CUE Image creation not possible.");
    NTag tags;
    tags.FromRaw(fluid.TagData);
    if (!tags.Contains(L"_cdtoc"))
        return Fail(L"CUE Image requires the CD TOC ID Tag (in CD Ripper >> Options >> Meta Data & ID Tag "
                    L"Options >> Enable 'Raw CD TOC').");
    const int64_t track = tags.GetValue(L"track").ToInt64();
    const bool isHiddenTrack = track == 0 && tags.GetValue(L"track").StartsWith(L"0");
    if ((track < 1 && !isHiddenTrack) || track > MostCueTracks)
        return Fail(L"CUE Image requires the number of the track.");
    const XStr path = GetCueTrackPath(options_, batchId_, track);
    if (!CreateFolderPath(GetParentFolder(path)) || !file_.OpenAlways(path))
        return Fail(FormatOpenFileError(path));
    start_ = file_.GetSize();
    file_.Seek(start_);
    const int64_t gap = start_ == 0 ? CuePregapFrames(track, tags) : 0;
    return WriteSilence(source_.AlignBytes(gap * source_->nAvgBytesPerSec / CueFramesPerSecond)) &&
           WriteDescription(fluid, track);
}

bool clEncoder_CUEImage::WriteSilence(int64_t bytes)
{
    return (file_.SetSize(start_ + bytes) && file_.Seek(start_ + bytes)) || FailToWrite();
}

// Every track writes the format and the album's tags, and that at the same time as others.
bool clEncoder_CUEImage::WriteDescription(const STQxEncoderFluid &fluid, int64_t track) const
{
    const auto write = [&](const XStr &name, const void *bytes, size_t size) {
        const XStr path = GetBatchFolder(batchId_) + name;
        return XFile::WriteFileAtomic(path, bytes, size) ||
               Fail(L"Error writing to file '" + path + L"' : " + GetLastErrorText());
    };
    const XMem &tags = fluid.TagData;
    return write(L"AudioFormatSettings.bin", &fluid.Info->WFXEx, sizeof fluid.Info->WFXEx) &&
           (track == 0 || write(L"MainTag.bin", tags.data(), tags.size())) &&
           write(XStr::Printf(L"MainTag-%lld.bin", track), tags.data(), tags.size());
}

bool clEncoder_CUEImage::Encode(XAudioBlock &audio, STQxAudioBlock &)
{
    return file_.Write(audio.Data(), audio.Used) || FailToWrite();
}

bool clEncoder_CUEImage::FailToWrite() const
{
    return Fail(L"Error writing cue temporary file, lack of disc space on %tmp% drive?");
}

// A part of a track would spoil the image.
bool clEncoder_CUEImage::End(STQxEncoderFluid &fluid)
{
    if (fluid.Error && file_.IsOpen() && !file_.SetSize(start_))
        return FailToWrite();
    return file_.Close() || FailToWrite();
}
