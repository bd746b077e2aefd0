/*
 * Stores the audio of each track in a temporary file without a header, and predicts the names of
 * the image and its sheet before the run. Begin checks the track number, creates the file and
 * makes room for a silent gap, Encode appends the audio, and End saves the record that lets the
 * end of the batch find the samples. The image itself is not written here.
 */
#include "tasks/cue/cue_image.h"

#include "core/files/creation_error.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "engine/batch.h"
#include "tags/playlists/cue_sheet.h"
#include "tasks/cue/cue_image_path.h"

const EncoderDescription &clEncoder_CUEImage::Describe() const
{
    static constexpr std::wstring_view flags[] = {Property::NoMultiCPU, Property::DisableSameFolder,
                                                  Property::DisableConvertToFolder};
    static constexpr ModuleOption options[] = {
        {L"Write Cue Sheet Format", L"CodecOptions\\CUESheetUTF8", {L"ANSI", L"UTF-8"}}};
    static constexpr EncoderDescription about = {
        .Extension = NoFileExtension, .Options = options, .Flags = flags, .RequiredEffect = L"_CUEEncoder="};
    return about;
}

void clEncoder_CUEImage::PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned)
{
    // A unique name can't be predicted, so nothing is planned for it.
    if (options.Value(L"filename").Contains(L"[unique]", true))
        return;
    const STQxEncoderFluid &conversion = planned.Conversion;
    const STQxAudioInfo info = conversion.Info ? *conversion.Info : STQxAudioInfo();
    CollectedTrack track;
    track.Source = conversion.Source;
    track.Tags.FromRaw(conversion.TagData);
    track.Number = track.Tags.GetValue(L"track").ToInt64();
    // Without the file's information, the answer only has to show that there are outputs.
    XStr image = GetCueImagePath(options, track.Tags, info, plannedSpelling_);
    if (image.IsEmpty())
        return;
    // Tracks are first added one by one. Once all sources are known, FindPath can compare the
    // whole disc with existing images and choose a number. Both return the path that the disc's
    // first added track got, even if the tags of a later track lead to another one.
    if (planned.KnowsAllSources)
        image = plannedNumbers_.FindPath(image, track);
    else if (conversion.Info)
        image = plannedNumbers_.Add(image, track, info.Lengthmsec);
    ChosenEncoder(options).AddPlannedFiles(image, planned);
    planned.Files.Add(RemoveFileExtension(image) + L".cue");
}

bool clEncoder_CUEImage::Begin(STQxEncoderFluid &conversion)
{
    if (!batchId_)
        return Fail(L"Not encoding part of Batch, CUE Image creation not possible.");
    // Checked here too, so that a missing folder is noticed before any samples are collected, not
    // only when the image is created.
    if (GetCueImageFolder(options_).IsEmpty())
        return Fail(FormatMissingImageFolder(options_));
    NTag tags;
    tags.FromRaw(conversion.TagData);
    const int64_t track = tags.GetValue(L"track").ToInt64();
    // The number 0 alone doesn't prove a hidden track, since a missing number must be refused. The
    // text has to start with a zero, as in "0" or "00".
    const bool isHiddenTrack = track == 0 && tags.GetValue(L"track").StartsWith(L"0");
    if ((track < 1 && !isHiddenTrack) || track > MaxCueTracks)
        return Fail(L"CUE Image requires the number of the track in the song's tags.");
    // The tags are moved away here, so the code below reads them from track_.
    track_ = {track, conversion.Source, std::move(tags), source_, MakeSamplesPath()};
    if (!CreateFolderPath(GetParentFolder(track_.Samples)) || !file_.Create(track_.Samples))
        return Fail(FormatOpenFileError(track_.Samples));
    samples_.Assign(track_.Samples);
    // With the option, the audio already starts with the gap: its length is recorded, but no
    // silence is added. Otherwise the length comes from the tags, and silence fills the gap.
    const bool hasGapAudio = options_.Contains(CueGapFrames);
    track_.GapFrames = hasGapAudio ? options_.IntValue(CueGapFrames) : CuePregapFrames(track, track_.Tags);
    const int64_t silentFrames = hasGapAudio ? 0 : track_.GapFrames;
    // For example, 150 frames at 176400 bytes per second are 176400 * 150 / 75 = 352800 bytes.
    // Enlarging the file fills them with zeros, and the seek makes Encode write after them instead
    // of over them.
    const int64_t gap = source_.AlignBytes(silentFrames * source_->nAvgBytesPerSec / CueFramesPerSecond);
    return (file_.SetSize(gap) && file_.Seek(gap)) || FailToWrite();
}

// By default, the samples are in the folder of the batch, which is always deleted.
XStr clEncoder_CUEImage::MakeSamplesPath() const
{
    // A folder from the options is not deleted with the batch, so DeleteCollectedSamples has to
    // remove the samples there. The unique tag keeps the files of different tracks apart.
    XStr folder = options_.Value(L"temp");
    folder.Replace(L"%tmp%", GetTempFolder());
    return (folder.IsEmpty() ? GetBatchFolder(batchId_) : EnsureTrailingSlash(folder)) + L"CueWriteTmp-" +
           MakeUniqueTag() + L".bin";
}

bool clEncoder_CUEImage::Encode(XAudioBlock &audio, STQxAudioBlock &)
{
    return file_.Write(audio.Data(), audio.Used) || FailToWrite();
}

bool clEncoder_CUEImage::FailToWrite() const
{
    return Fail(L"Error writing cue temporary file, lack of disc space on %tmp% drive?");
}

// An incomplete track is not added to the image.
bool clEncoder_CUEImage::End(STQxEncoderFluid &conversion)
{
    const bool isWritten = file_.Close();
    if (conversion.Error || conversion.DropsOutput)
        return true;
    // The samples are kept only after their record is saved, because the end of the batch finds
    // and deletes them through it.
    if (!isWritten || !track_.Save(batchId_))
        return FailToWrite();
    samples_.Keep();
    return true;
}
