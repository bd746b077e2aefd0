/*
 * Measures each track while its blocks pass through, and stores its gain in tags: the track gain
 * after each conversion, the album gain when the batch ends. Begin picks one of two loudness
 * meters, Process feeds it and the peak meter, and EndConversion hands out the track's tags.
 * AfterConversion then adds the measurements to the album and records which album the file belongs
 * to. At the end of the batch, Set calls WriteAlbumGains, which combines these records with the
 * album results. It relies on the batch's options and records alone, not on the state of a
 * measured track.
 */
#include "effects/level/replay_gain.h"

#include "audio/speaker_layout.h"
#include "core/files/files.h"
#include "core/files/placement_steps.h"
#include "effects/bases/option_values.h"
#include "effects/bases/output_files.h"
#include "effects/level/album_loudness.h"
#include "engine/batch_files.h"
#include "engine/effect_context.h"
#include "engine/lost_fields.h"
#include "engine/module_lookup.h"
#include "engine/queries/media_file_info.h"
#include "engine/trace.h"
#include "tags/common_names.h"

#include <algorithm>
#include <set>
#include <utility>

namespace
{

constexpr wchar_t AlbumRecords[] = L"RPGainFNAlbumMatch.tmp";   // which album each file belongs to
constexpr wchar_t UnchangedElement[] = L"unchanged";   // in the record of a file that is only measured

// An existing field of the same name is removed first, so that a file never gets two values for
// one gain.
void SetGainTags(NTag &tags, const XStr &scope, double gain, double peak)
{
    const auto set = [&](const XStr &name, const XStr &value) {
        tags.RemoveByName(name);
        tags.Add(name, value);
    };
    set(L"replaygain_" + scope + L"_gain", clEBUR128::GainText(gain));
    set(L"replaygain_" + scope + L"_peak", clEBUR128::PeakText(peak));
}

// Some formats drop fields that they don't support.
bool HasGainsOf(const NTag &written, const XStr &path)
{
    const std::optional<NTag> stored = ReadFileTags(path);
    // Only the gain fields are looked for, and only by name, so a changed value or a missing peak
    // doesn't count as a loss. Tags that can't be read back count as complete.
    return !stored || std::ranges::all_of(written.Tags, [&](const STInternalTag &field) {
        return !field.Name.EndsWith(L"_gain") || stored->Contains(field.Name);
    });
}

const wchar_t *YesOrNo(bool yes)
{
    return yes ? L"Yes" : L"No";
}

}   // namespace

clDSP_ReplayGain::Settings::Settings(const XListElementValue &options)
    : WritesTrackGain(!options.Contains(L"notrackgain")),
      PreventsClipping(!options.Contains(L"disableclipprev")),
      InputIsOutput(options.Contains(L"inputisoutput")),
      KeepsFileTimes(!options.Contains(L"NoPreserveDateModified")),
      Target(NonZeroOption(options, L"r128lufs", -18)), MaxGain(NonZeroOption(options, L"maxtgain", 25))
{
    // Without the option there is no album gain. Values other than -1, 1 and 2, such as 0, group
    // the files by their tags.
    const int64_t album = IntegerOption(options, L"albummode", -1);
    Album = album == -1  ? Albums::None
            : album == 1 ? Albums::WholeBatch
            : album == 2 ? Albums::ByFolder
                         : Albums::ByTags;
    const int32_t norm = options.IntValue(L"itunnorm", -1);
    Norm = norm == 0 ? ITunNorm::FromTrack : norm == 1 ? ITunNorm::FromAlbum : ITunNorm::None;
}

bool clDSP_ReplayGain::Get(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::MeasuresAlbums)
        return Settings(XListElementValue(value.Text1)).Album != Settings::Albums::None;
    if (name == Property::AlbumKey) {
        // The key is computed in a separate object, so that a query doesn't disturb the settings
        // of a running conversion. Text1 holds the options, Text2 the path and Text3 the album
        // folder; the key replaces the path in Text2.
        clDSP_ReplayGain other;
        other.settings_ = Settings(XListElementValue(value.Text1));
        STQxEncoderFluid file;
        file.Source = value.Text2;
        other.albumFolder_ = value.Text3;
        file.TagData = QXMediaFileInfo::readLiteInfoFromFile(value.Text2).IDTags.ToRaw();
        value.Text2 = other.AlbumKey(file);
        return !value.Text2.IsEmpty();
    }
    if (name != Property::MeasuringPass)
        return name == Property::RunsLast || name == Property::KeepsSound || clDSP::Get(name, value);
    value.Text2 = L"[ReplayGain]";
    return true;
}

bool clDSP_ReplayGain::Set(std::wstring_view name, STModuleValue &value)
{
    // The batch ID has to be set before a conversion with album gain ends, as EndConversion fails
    // without it. The end of the batch doesn't use this field but the ID in its own value.
    if (name == Property::BatchEndConversion)
        return WriteAlbumGains(FinishedBatch(value));
    if (name == Property::BatchID)
        batchId_ = value.Number;
    return clDSP::Set(name, value);
}

bool clDSP_ReplayGain::Begin(STQxEncoderFluid &conversion, const XListElementValue &options)
{
    settings_ = Settings(options);
    NTag properties;
    properties.FromRaw(conversion.PropsData);
    isOnlyMeasured_ = properties.Contains(OnlyMeasuredElement);
    albumFolder_ = properties.GetValue(AlbumFolderElement);
    // The track is measured with the channel count that EncodedChannels returns, provided that the
    // mixer can produce it. Otherwise the input format is measured as it is.
    measured_ = input_;
    if (const uint16_t channels = EncodedChannels(input_->nChannels);
        channels != input_->nChannels && XAudioChannelMixer::Setup(input_, channels))
        SetUsualChannels(measured_, channels);
    meter_.reset();
    // The classic analysis needs the option, at most two channels and a sample rate that it
    // accepts. In all other cases it is reset, because a failed initialization leaves the object
    // behind. Exactly one of the two meters therefore exists afterwards, and the other methods
    // rely on that.
    if (!options.Contains(L"nor128") || measured_->nChannels > 2 ||
        !classic_.emplace().InitGainAnalysis(measured_->nSamplesPerSec)) {
        classic_.reset();
        meter_ = MakeLoudnessMeter(measured_);
    }
    StdReportDebug(
        XStr::Printf(
            L"\r\nCalculate Trackgain: %s\r\nCalculate Albumgain: %s\r\nR128 Calculation: %s  [%s LUFS]",
            YesOrNo(settings_.WritesTrackGain), YesOrNo(settings_.Album != Settings::Albums::None),
            YesOrNo(meter_.has_value()), XStr::FromDouble(settings_.Target, 2)),
        report_);
    return peakMeter_.Begin(measured_, IntegerOption(options, L"truepeakratio", 1)) ||
           Fail(L"Error initializing the true peak measurement");
}

bool clDSP_ReplayGain::Process(STQxAudioBlock &block)
{
    // Both meters get the mixed audio, so the peak belongs to the same channels as the loudness.
    if (!mixer_.Mix(AudioOf(block), measured_->nChannels))
        return Fail(L"Error converting channels");
    const XAudioBlock &audio = mixer_.OutputBlock();
    if (meter_)
        meter_->PassAudioBlock(audio);
    else
        classic_->AnalyzeGainBlock(audio, block.Last);
    return peakMeter_.Add(audio, block.Last) || Fail(L"Error measuring the true peak");
}

// The result depends on the meter. The classic gain is only limited to the maximum, while the R128
// gain is first reduced to keep the peak below -1 dBFS, if that is enabled. With a target of -18,
// a loudness of -30 LUFS and a peak of 0.5, the wanted 12 dB become about 5 dB.
double clDSP_ReplayGain::TrackGain() const
{
    if (classic_)
        return std::min(ReplayGainHistogramGain(classic_->Histogram), settings_.MaxGain);
    const double loudness = meter_->Loudness();
    const double peak = FactorToDecibels(peakMeter_.Peak());
    StdReportDebug(XStr::Printf(L"Loudness=%.2fLUFS, TruePeak=%.2fdBFS", loudness, peak), report_);
    // A track that is too short to be measured may still be loud.
    const double wanted = std::isnan(loudness) ? settings_.MaxGain : settings_.Target - loudness;
    const double gain = settings_.PreventsClipping ? PreventClipping(wanted, peakMeter_.Peak()) : wanted;
    if (gain != wanted)
        StdReportDebug(
            XStr::Printf(
                L"Warning: Normalisation gain would have resulted in clipping, gain has been reduced to "
                L"prevent this: Loudness=%.2fLUFS, Gain=%.2fdB, Maximum True Peak=%.2fdBFS, True "
                L"Peak=%.2fdBFS, New gain=%.2fdB",
                loudness, wanted, -1.0, peak, gain),
            report_);
    return std::min(gain, settings_.MaxGain);
}

void clDSP_ReplayGain::AddTrackTags(NTag &tags) const
{
    const double peak = peakMeter_.Peak();
    // Digital silence gets no tags at all. The check comes before TrackGain, which takes the
    // logarithm of the peak and would otherwise propose the maximum gain for a track without
    // sound.
    if (peak == 0)
        return StdReportInfo(L"Silence track detected, ReplayGain track tag not generated, track gain 0.00dB",
                             report_);
    const double gain = TrackGain();
    StdReportDebug(
        L"Track ReplayGain: " + clEBUR128::GainText(gain) + L"  Peak: " + clEBUR128::PeakText(peak), report_);
    if (settings_.WritesTrackGain)
        SetGainTags(tags, L"track", gain, peak);
    if (settings_.Norm == Settings::ITunNorm::FromTrack)
        tags.SetValue(L"iTunNORM", clEBUR128::ITunNormText(gain));
}

// Copied songs bring along the gains of their sources. Those that an encoder would have dropped are removed,
// so that players treat all songs of an album alike.
XStrList clDSP_ReplayGain::ListOldGains(const STQxEncoderFluid &conversion, const NTag &written) const
{
    XStrList names;
    if (albumFolder_.IsEmpty())   // the user's own file
        return names;
    NTag kept;
    kept.FromRaw(conversion.TagData);
    const NTag stored = ReadFileTags(conversion.Source).value_or(NTag());
    // A field is old if the source file has it, but neither the tags meant for this song nor the
    // newly written ones do. Fields that are about to be written are thus not listed for removal.
    const auto addIfOld = [&](const wchar_t *name) {
        if (stored.Contains(name) && !kept.Contains(name) && !written.Contains(name))
            names.Add(name);
    };
    std::ranges::for_each(ReplayGainFields, addIfOld);
    addIfOld(L"iTunNORM");
    addIfOld(L"Comment iTunNORM");
    return names;
}

bool clDSP_ReplayGain::EndConversion(STQxEncoderFluid &conversion)
{
    const EntryTrace trace(report_, "EndConversion");
    // After an error, or if no meter was set up, the track is not marked as waiting for its album,
    // so AfterConversion skips it.
    if (conversion.Error || (!meter_ && !classic_))
        return true;
    NTag tags;
    // If the input is the output, the tags start empty, and just the new fields are written to the
    // file here. Otherwise the gain joins the other tags of the conversion, which are passed on in
    // TagData.
    if (!settings_.InputIsOutput)
        tags.FromRaw(conversion.TagData);
    AddTrackTags(tags);
    if (!settings_.InputIsOutput)
        conversion.TagData = tags.ToRaw();
    else if (!isOnlyMeasured_) {
        // Old gains can call for a write even if the track got no new tags, for example because it
        // is silent. Files that are only measured are left alone.
        const XStrList oldGains = ListOldGains(conversion, tags);
        if (!(tags.Tags.empty() && oldGains.IsEmpty()) && !WriteTags(conversion.Source, tags, oldGains))
            return false;
    }
    // The measurements aren't added to the album yet, since the conversion can still fail. The
    // flag hands this over to AfterConversion.
    awaitsAlbum_ = settings_.Album != Settings::Albums::None;
    return !awaitsAlbum_ || batchId_ || Fail(L"Cannot write album gain, Batch ID not set");
}

// Files with equal keys share one album gain, and an empty key means that the file has no album.
// The same function serves the Property::AlbumKey query, so both must see the same tags and folder
// to agree.
XStr clDSP_ReplayGain::AlbumKey(const STQxEncoderFluid &conversion) const
{
    if (settings_.Album == Settings::Albums::None)
        return {};
    if (settings_.Album == Settings::Albums::WholeBatch)
        return L"allsame";
    // The album folder from the properties takes precedence over the folder of the source. In the
    // mode by tags, it also stands in for a missing album artist, so two albums called "Live" in
    // different folders stay apart.
    const XStr folder = albumFolder_.IsEmpty() ? GetParentFolder(conversion.Source) : albumFolder_;
    if (settings_.Album == Settings::Albums::ByFolder)
        return folder;
    NTag tags;
    tags.FromRaw(conversion.TagData);
    const XStr album = tags.GetValue(L"album"), artist = tags.GetValue(L"album artist");
    if (album.IsEmpty())
        return {};
    // Different albums can have one title, such as "Live".
    return (artist.IsEmpty() ? folder : artist) + L"\n" + tags.DiscNumber() + L"\n" + album;
}

// The track is added to its album only here, after the conversion has succeeded.
bool clDSP_ReplayGain::AfterConversion(STQxEncoderFluid &conversion)
{
    // The flag is cleared as it is read, so a track can't be counted twice after one measurement.
    if (!std::exchange(awaitsAlbum_, false) || conversion.Error)
        return true;
    const XStr key = AlbumKey(conversion);
    // A missing key is no error. The user is told if the file is left without any gain, or if the
    // song's own tags were to be completed.
    if (key.IsEmpty()) {
        if (!settings_.WritesTrackGain && settings_.Norm != Settings::ITunNorm::FromTrack)
            StdReportInfo(NoGainMessage, report_);
        else if (settings_.InputIsOutput)
            StdReportInfo(L"The song got no album gain, since its tags name no album.", report_);
        return true;
    }
    const AlbumLoudness album(batchId_, key);
    NTag record;
    record.Add(L"album", key);
    // R128 tracks hand over all their block energies instead of a finished gain, because the
    // loudness of an album is computed from the blocks of all tracks together and not from an
    // average of the track gains.
    const bool counted = meter_ ? album.AddTrack(meter_->Blocks(), settings_.Target, peakMeter_.Peak())
                                : album.AddTrack(classic_->Histogram, peakMeter_.Peak());
    // Such a file counts towards the gain of the album, but WriteAlbumGains will not tag it.
    if (isOnlyMeasured_)
        record.Add(UnchangedElement, L"1");
    // The record is stored under the path that WriteAlbumGains looks up later: the source if it is
    // tagged itself, otherwise the final destination.
    const XStr &file = settings_.InputIsOutput ? conversion.Source : conversion.FinalDestination;
    // The record is appended only after the track was counted, so a recorded file has measurements
    // in its album.
    return (counted && BatchRecords(batchId_, AlbumRecords).Append(file, record)) ||
           Fail(L"Cannot write album gain: " + GetLastErrorText());
}

bool clDSP_ReplayGain::WriteAlbumGains(const FinishedBatch &batch)
{
    settings_ = Settings(batch.Options);
    if (settings_.Album == Settings::Albums::None || !batch.Id)
        return true;
    BatchRecords records(batch.Id, AlbumRecords);
    // A failure only clears this flag. The loop goes on, so that one bad file doesn't cost the
    // others their gain.
    bool written = records.Load(report_);
    std::map<XStr, std::optional<AlbumLoudness::Result>> albums;
    std::vector<std::pair<XStr, XStr>> songs;   // with their albums
    std::set<XStr> incompleteAlbums;
    for (const STPassDSPListFiles &file : batch.Files) {
        const XStr &path = settings_.InputIsOutput ? file.in : file.out;
        const NTag *const record = settings_.InputIsOutput ? records.Find(path) : records.FindOutput(file);
        if (file.conversionhaderrors || !IsRealOutput(path))
            continue;
        // A file without a record gets an empty key. It receives no album gain, but it stays in
        // the list of songs, whose disks are checked at the end.
        const XStr key = record ? record->GetValue(L"album") : XStr();
        if (!record || !record->Contains(UnchangedElement))
            songs.emplace_back(path, key);
        if (!record || !FileExists(path))
            continue;
        // Each album is read once, when its first file comes up. A silent or unreadable album
        // leaves an empty entry, so its other files are skipped below without a second error.
        if (!albums.contains(key) && !AlbumLoudness(batch.Id, key).Read(albums[key]))
            written = Fail(L"Cannot read album gain: " + GetLastErrorText());
        if (!albums[key])
            continue;
        const double gain = std::min(albums[key]->Gain, settings_.MaxGain);
        // The file keeps its tags and is only compared with the new gain.
        if (record->Contains(UnchangedElement)) {
            ReportKeptGain(path, gain);
            continue;
        }
        // The tags hold just the album fields, as the track gain was stored earlier by
        // EndConversion.
        NTag tags;
        SetGainTags(tags, L"album", gain, albums[key]->Peak);
        if (settings_.Norm == Settings::ITunNorm::FromAlbum)
            tags.Add(L"iTunNORM", clEBUR128::ITunNormText(gain));
        if (WriteTags(path, tags))
            continue;
        written = false;
        // If the file has vanished since the check above, its disk was probably removed. The album
        // is remembered as incomplete, while a file that still exists has merely failed by itself.
        if (!FileExists(path))
            incompleteAlbums.insert(key);   // their disk may be back before the end
    }
    // Songs that already had their gain when the disk was removed may have lost it again. A song that is
    // measured alone would not get the gain of its album.
    for (const auto &[path, album] : songs)
        if (!IsDiskConnected(path, report_))
            written = false;
        else if (settings_.InputIsOutput && incompleteAlbums.contains(album))
            written = FailFor(path, L"'" + path + L"' belongs to an album that is not completely tagged.");
    return written;
}

// Existing files of an album are not changed, even if its gain has become another.
void clDSP_ReplayGain::ReportKeptGain(const XStr &path, double gain) const
{
    constexpr double maxRounding = 0.02;
    const XStr kept = QXMediaFileInfo::readLiteInfoFromFile(path).IDTags.GetValue(L"replaygain_album_gain");
    // The stored gain is a rounded text, so small differences are ignored. A kept -7.35 dB passes
    // for a new gain of -7.36 dB, but not for -7.40 dB. A missing gain is always reported.
    if (kept.IsEmpty() || std::abs(ParseDouble(kept) - gain) > maxRounding)
        StdReportInfo(XStr::Printf(L"'%s' was not changed. Its album gain is %s; the new files of the album "
                                   L"have %s.",
                                   path, kept.IsEmpty() ? L"missing" : kept.c_str(),
                                   clEBUR128::GainText(gain)),
                      report_);
}

// If the file is in use, the decoder waits for it.
bool clDSP_ReplayGain::WriteTags(const XStr &path, const NTag &tags, const XStrList &removed) const
{
    FileTimes times;
    // The times have to be read before the tags are changed, since writing to the file would
    // update them.
    const bool keepsTimes = settings_.KeepsFileTimes && GetFileTimes(path, times);
    clQxDecoder decoder;
    const bool isLoaded = LoadDecoderForFile(path, decoder, report_.About(path));
    STModuleValue value;
    value.Text1 = path;
    // Only a decoder that was loaded and reports 0 for this property rules out tags, and only for
    // converted files. If no decoder could be loaded, the tags count as possible, so that the
    // failure is reported below.
    const bool hasTags =
        settings_.InputIsOutput || !isLoaded || !decoder.Get(Property::CanWriteIDTags, value) || value.Number;
    // Old fields are deleted before the new ones are written, and a failed deletion prevents the
    // writing. An empty list skips its step.
    const auto change = [&] {
        return (removed.IsEmpty() || decoder.DeleteATag(path, removed)) &&
               (tags.Tags.empty() || decoder.WriteTags(path, tags));
    };
    if (hasTags && (!isLoaded || !change()))
        return FailFor(path, L"Error writing ReplayGain tags to '" + path + L"'");
    // The file is read again, since a successful write doesn't prove that the format kept the
    // fields. For an input that should only be tagged, their loss is an error, while a converted
    // file is still useful without them.
    if (!hasTags || !HasGainsOf(tags, path)) {
        if (settings_.InputIsOutput)
            return FailFor(path, L"The format of '" + path + L"' has no fields for ReplayGain.");
        // The file itself is complete.
        StdReportInfo(L"'" + path + L"' was left without ReplayGain, which its format can't hold.", report_);
    }
    // The times are restored last, after all changes to the file. A failure here is only reported,
    // as the tags are already in place.
    if (keepsTimes && !SetFileTimes(path, times) && !IsAttributeRefused())
        StdReportInfo(L"Could not keep the times of '" + path + L"' : " + GetLastErrorText(), report_);
    return true;
}
