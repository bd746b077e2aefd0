#include "tasks/cue/cue_encoder.h"

#include "audio/format_converter.h"
#include "core/files/creation_error.h"
#include "core/files/emptied_folders.h"
#include "core/files/file.h"
#include "core/files/file_numbers.h"
#include "core/files/files.h"
#include "core/files/free_names.h"
#include "core/text/text_tools.h"
#include "engine/bases/module_option.h"
#include "engine/batch_files.h"
#include "engine/child_converter.h"
#include "platform/volumes.h"
#include "tags/common_names.h"
#include "tasks/chosen_encoder.h"
#include "tasks/cue/cue_image.h"
#include "tasks/cue/cue_image_path.h"

#include <algorithm>
#include <map>

// Returns the size of the gap at the start of the collected samples.
static int64_t GapBytes(const CollectedTrack &track)
{
    return track.Format.AlignBytes(track.GapFrames * track.Format->nAvgBytesPerSec / CueFramesPerSecond);
}

// Returns whether the samples include the gap before the next track. The effect "Remove Gaps" cuts it off.
static bool EndsWithGap(const CollectedTrack &track)
{
    constexpr int64_t maxRounding = 1;                                // of the length, by a resampler
    const XStrList addresses(track.Tags.GetValue(L"_cdgap"), L":");   // of the start, the gap, and the end
    const int64_t frames =
        GetFileSize(track.Samples) * CueFramesPerSecond / std::max<int64_t>(track.Format->nAvgBytesPerSec, 1);
    return addresses.Count() != 3 || frames + maxRounding >= addresses[2].ToInt64() - addresses[0].ToInt64();
}

// Returns the best of the tracks' formats, so that none of them loses anything. But a few songs at 48 kHz,
// such as Opus files, don't change the samples of a CD's tracks.
static XWaveFormat FindImageFormat(std::span<const CollectedTrack> tracks)
{
    const auto channelsOf = [](const CollectedTrack &track) { return track.Format->nChannels; };
    XWaveFormat format = std::ranges::max_element(tracks, {}, channelsOf)->Format;
    for (const CollectedTrack &track : tracks) {
        const XWaveFormat &other = track.Format;
        if (other->nSamplesPerSec > format->nSamplesPerSec)
            format.SetSamplesPerSec(other->nSamplesPerSec);
        if (other.IsFloat() && !format.IsFloat()) {
            format.SetBitsPerSample(other->wBitsPerSample);
            format.SetFormatTag(FormatTag::Float);
        } else if (other.IsFloat() == format.IsFloat() && other.ValidBits() > format.ValidBits()) {
            format.SetValidBits(other.ValidBits(), other->wBitsPerSample);
        }
    }
    constexpr uint32_t cdRate = 44100, videoRate = 48000;
    const auto rateOf = [](const CollectedTrack &track) -> uint32_t { return track.Format->nSamplesPerSec; };
    if (format->nSamplesPerSec == videoRate &&
        std::ranges::count(tracks, cdRate, rateOf) >= std::ranges::count(tracks, videoRate, rateOf))
        format.SetSamplesPerSec(cdRate);
    return format;
}

// Returns the fields that describe the whole image. What only the first track has, such as its ISRC, is left
// out, except for an artist if there is no album artist.
static NTag MakeImageTags(NTag album, std::span<const CollectedTrack> tracks, int64_t lengthMs)
{
    if (const XStr artist = FindAlbumArtist(album); !artist.IsEmpty())
        album.SetValue(L"Artist", artist);
    if (album.Contains(L"Length"))
        album.SetValue(L"Length", XStr::FromInt64(lengthMs));
    const auto isSameIn = [](const STInternalTag &field) {
        return [&field](const CollectedTrack &track) {
            const STInternalTag *const other = track.Tags.Find(field.Name);
            return track.Number == 0 || (other && other->Value == field.Value && other->Data == field.Data);
        };
    };
    std::erase_if(album.Tags, [&](const STInternalTag &field) {
        return !IsOneOfNoCase(field.Name, {L"Artist", L"Length"}) &&
               !std::ranges::all_of(tracks, isSameIn(field));
    });
    return album;
}

// Returns the path for an image that the file name check has chosen: it may have a number. The rest of the
// name can depend on the length, which was not known then.
static XStr AddPlannedNumber(const XStr &path, const XStr &planned)
{
    return planned.StartsWith(RemoveFileExtension(path) + L" (") ? planned : path;
}

// Splits the tracks into discs, in the order of the batch.
std::vector<clDSP_CUEEncoder::Disc> clDSP_CUEEncoder::SplitIntoDiscs(Tracks tracks,
                                                                     const FinishedBatch &batch)
{
    FileNumbers numbers;   // workers resolve the links in the paths of their sources
    std::map<size_t, size_t> places;
    for (size_t i = 0; i < batch.Files.size(); ++i)
        places.emplace(numbers.Of(batch.Files[i].in), i);
    std::multimap<size_t, Disc> discs;
    while (!tracks.empty()) {
        const XMem disc = DiscOf(tracks.front());
        size_t count = 0, place = batch.Files.size();
        for (; count < tracks.size() && DiscOf(tracks[count]) == disc; ++count)
            if (const auto found = places.find(numbers.Of(tracks[count].Source)); found != places.end())
                place = std::min(place, found->second);
        discs.emplace(place, Disc{tracks.first(count),
                                  place < batch.Files.size() ? batch.Files[place].planned : XStr()});
        tracks = tracks.subspan(count);
    }
    std::vector<Disc> sorted;
    for (const auto &[place, disc] : discs)
        sorted.push_back(disc);
    return sorted;
}

bool clDSP_CUEEncoder::Set(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::EventQuit || name == Property::EventPause) {
        (name == Property::EventQuit ? quitEvent_ : pauseEvent_) = value.Text1;
        return true;
    }
    if (name != Property::BatchEndConversion)
        return clDSP::Set(name, value);
    const FinishedBatch batch(value);
    // If a track has failed, the image is incomplete and must not replace an older one.
    std::vector<CollectedTrack> tracks;
    isComplete_ = LoadCollectedTracks(batch.Id, report_, tracks) &&
                  std::ranges::none_of(batch.Files, &STPassDSPListFiles::conversionhaderrors);
    if (isComplete_ && tracks.empty() && batch.Files.empty())
        return true;   // all sources were skipped
    const bool created = MakeImages(XListElementValue(value.Text2), SplitIntoDiscs(tracks, batch),
                                    isComplete_ ? batch.Replaceable : ReplaceableFiles());
    DeleteCollectedSamples(batch.Id);
    return created;
}

bool clDSP_CUEEncoder::MakeImages(const XListElementValue &options, const std::vector<Disc> &discs,
                                  const ReplaceableFiles &replaceable) const
{
    const auto isNumbered = [](const CollectedTrack &track) { return track.Number > 0; };
    if (std::ranges::none_of(
            discs, [&](const Disc &disc) { return std::ranges::any_of(disc.Collected, isNumbered); }))
        return Fail(L"No track was collected for the CUE image.");
    bool isComplete = true;
    for (const Disc &disc : discs)
        isComplete = MakeImage(options, disc, replaceable) && isComplete;
    return isComplete;
}

bool clDSP_CUEEncoder::MakeImage(const XListElementValue &options, const Disc &disc,
                                 const ReplaceableFiles &replaceable) const
{
    const Tracks tracks = disc.Collected;
    const auto isNumbered = [](const CollectedTrack &track) { return track.Number > 0; };
    const auto numbered = std::ranges::find_if(tracks, isNumbered);
    const CollectedTrack &first = numbered == tracks.end() ? tracks.front() : *numbered;
    const NTag album = MakeCueImageTags(first.Tags);
    const XWaveFormat format = FindImageFormat(tracks);
    STQxAudioInfo info;
    format.CopyToExtensible(info.WFXEx);
    for (const CollectedTrack &track : tracks)
        info.Lengthmsec += track.Format.BytesToMS(GetFileSize(track.Samples));
    info.FileSize = format.MSToBytes(info.Lengthmsec);

    const ChosenEncoder encoder(options);
    ChildConversion conversion;
    conversion.Encoder = encoder.Name;
    conversion.Options = encoder.Settings;
    CommonSpelling spelling;   // of the folders on the disk, with those of earlier images
    const XStr path = GetCueImagePath(options, album, info, spelling);
    if (path.IsEmpty())
        return Fail(FormatMissingImageFolder(options));
    const XStr image = AddPlannedNumber(path, disc.PlannedImage);
    if (!MountedVolumes().IsStillMounted(PathToOS(image)))
        return Fail(FormatUnmountedError(image));
    // An image that may not be replaced keeps its name, as do those of other discs.
    const bool isFree = !FileExists(image) || replaceable.Contains(image);
    conversion.Output = isFree ? image : path;
    conversion.Tags = encoder.MakeTags(MakeImageTags(album, tracks, info.Lengthmsec));
    conversion.Format = info;
    conversion.LengthMs = info.Lengthmsec;
    conversion.QuitEvent = quitEvent_;
    conversion.PauseEvent = pauseEvent_;
    conversion.Replaceable = isFree ? replaceable : ReplaceableFiles();
    conversion.UsesFreeName = true;
    const std::set<XStr> newFolders = FindMissingFolders({conversion.Output.c_str()});
    clChildConverter child;
    std::vector<CueTrack> cueTracks;
    if (child.Start(conversion, report_) && EncodeTracks(tracks, format, child, cueTracks) &&
        child.Finish()) {
        if (!isFree)
            StdReportInfo(L"'" + image +
                              (isComplete_
                                   ? L"' was kept. The new image is '"
                                   : L"' was kept, since tracks are missing. The image without them is '") +
                              child.GetOutput() + L"'.",
                          report_);
        return WriteCueSheet(child.GetOutput(), album, cueTracks, replaceable);
    }
    child.Stop();
    RemoveUnusedFolders(newFolders);
    return false;
}

// A hidden track (number 0) is the audio in the gap before track 1, and replaces the silence at the start of
// track 1. If two tracks have the same number, the later tracks get higher numbers.
bool clDSP_CUEEncoder::EncodeTracks(Tracks tracks, const XWaveFormat &format, clChildConverter &encoder,
                                    std::vector<CueTrack> &cueTracks) const
{
    int64_t bytes = 0, number = 0;
    bool hasGap = false;   // at the end of the previous track
    for (const CollectedTrack &track : tracks) {
        const int64_t frame = bytes * CueFramesPerSecond / std::max<int64_t>(format->nAvgBytesPerSec, 1);
        if (track.Number > 0) {
            hasGap = hasGap && track.Number == number + 1;
            number = std::max(number + 1, track.Number);
            cueTracks.push_back(
                {static_cast<int>(number), frame + (bytes ? 0 : track.GapFrames), track.Tags, hasGap});
            hasGap = EndsWithGap(track);
        }
        if (!EncodeTrack(track, bytes ? GapBytes(track) : 0, format, encoder, bytes))
            return false;
    }
    return number <= MaxCueTracks || Fail(L"A CUE image holds 99 tracks at most.");
}

bool clDSP_CUEEncoder::EncodeTrack(const CollectedTrack &track, int64_t skipped, const XWaveFormat &format,
                                   clChildConverter &encoder, int64_t &bytes) const
{
    const XStr converterOptions = FormatConverterOptions();
    XAudioFormatConverter converter;
    XFile samples;
    if (!samples.OpenRead(track.Samples) || !samples.Seek(skipped))
        return Fail(FormatOpenFileError(track.Samples));
    if (track.Format->nChannels == format->nChannels && !HaveSameSpeakers(track.Format, format))
        return Fail(L"The channels of '" + track.Source + L"' are for other speakers.");
    if (!converter.Setup(track.Format, format, converterOptions))
        return Fail(L"Error converting audio data.");
    XMem piece(static_cast<size_t>(track.Format.MSToBytes(500)));
    for (int64_t left = samples.GetSize() - skipped; left > 0;) {
        const auto count = static_cast<uint32_t>(std::min<int64_t>(left, std::ssize(piece)));
        if (!samples.ReadExactly(piece.data(), count))
            return Fail(L"Error reading file '" + track.Samples + L"' : " + GetLastErrorText());
        left -= count;
        if (!converter.Convert({piece.data(), count, track.Format, true}, format, left == 0,
                               converterOptions))
            return Fail(L"Error converting audio data.");
        const XAudioBlock &converted = converter.OutputBlock();
        if (!encoder.WriteAudio(converted.Data(), converted.Used))
            return false;
        bytes += converted.Used;
    }
    return true;
}

bool clDSP_CUEEncoder::WriteCueSheet(const XStr &image, const NTag &album,
                                     const std::vector<CueTrack> &tracks,
                                     const ReplaceableFiles &replaceable) const
{
    const XStr path = RemoveFileExtension(image) + L".cue";
    const XStr sheet = MakeCueSheet(image, album, tracks);
    // The sheet must contain the image's name with the same bytes as the file system.
    const XStr name = GetFileName(image);
    const bool utf8 = ChosenOption(L"CodecOptions\\CUESheetUTF8") != 0 || name.ToAnsi() != PathToOS(name) ||
                      XStr::FromAnsi(sheet.ToAnsi()) != sheet;
    const std::string bytes = utf8 ? PathToOS(L"\uFEFF" + sheet) : sheet.ToAnsi();
    return !WriteUnderFreeName(bytes.data(), bytes.size(), path, replaceable).IsEmpty() ||
           Fail(L"Error writing to file '" + path + L"' : " + GetLastErrorText());
}
