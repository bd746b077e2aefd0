#include "cdrip/disc_rip.h"

#include "cdrip/encoding/tag_elements.h"
#include "cdrip/finishing.h"
#include "cdrip/methods/burst.h"
#include "cdrip/methods/player_emulation.h"
#include "cdrip/methods/secure.h"
#include "cdrip/verification/drive_offsets.h"
#include "core/files/files.h"
#include "core/threads/abort.h"
#include "engine/module_lookup.h"
#include "engine/no_file.h"
#include "engine/queries/report_recorder.h"

#include <algorithm>
#include <set>
#include <utility>

#include <zlib.h>

namespace
{

struct ByteRange {
    int64_t Begin = 0;
    int64_t End = INT64_MAX;
};

constexpr size_t MaxPendingBlocks = 192;   // read but not encoded yet: 47 MB

// Indexed by RippingMethod.
constexpr const wchar_t *MethodNames[] = {L"Burst", L"Secure", L"Standard CD Player Emulation"};

std::unique_ptr<clRipperBASE> MakeMethod(const RipRequest &request)
{
    if (request.Settings.Method == RippingMethod::Secure)
        return std::make_unique<clRipperSecure>(request);
    if (request.Settings.Method == RippingMethod::PlayerEmulation)
        return std::make_unique<clRipperCopyProtected>(request);
    return std::make_unique<clRipperBurst>(request);
}

XStr ExplainRepair(const TrackReadResult &read)
{
    const bool wasReadAgain = read.Result.Secure == SecureStatus::Insecure;
    return XStr(L" To repair them, clean the disc and rip the track again") +
           (wasReadAgain ? L", or try another drive."
                         : L" with the method Secure (Options > Ripping Method).");
}

XStr DescribeFaults(const TrackReadResult &read, const RipSettings &settings)
{
    if (read.IsOnlyCacheDoubted && read.Result.Secure == SecureStatus::Insecure)
        return L"No read errors were found, but the drive's cache could not be emptied, so reading again "
               L"confirmed nothing.";
    const bool wasReadAgain = read.Result.Secure == SecureStatus::Insecure;
    XStr reason = read.Result.InterpolatedFrames > 0
                      ? XStr::Printf(L"Frames that could not be read, and were bridged: %d.",
                                     read.Result.InterpolatedFrames)
                  : wasReadAgain ? XStr(L"Ripped insecurely.")
                                 : XStr(L"Differs from the rips in Corrivex.");
    if (wasReadAgain && settings.SecureInterpolate && read.FaultyFrames > 0)
        reason += XStr::Printf(L" Frames that stayed unclear: %d. Short runs of them were bridged.",
                               read.FaultyFrames);
    else if (wasReadAgain && read.HasUnreadFrames)
        reason += L" What could not be read is silent, and what stayed unclear may click. \"Interpolate "
                  L"unrecoverable frames\" (Options > Secure) bridges short gaps.";
    return reason + L" The track may have audible faults." + ExplainRepair(read);
}

// Reading a track concerns all its outputs, except those that keep their earlier files.
STErrorInfo DescribeOutputs(const STCDTrack &track)
{
    const std::vector<STTrackEncoder> &outputs = track.lstTrackEncoders;
    XStrList encoders;
    for (const STTrackEncoder &output : outputs)
        if (!output.KeepsEarlierFile)
            encoders.Append({output.Encoder.c_str()}, false);
    return {encoders.Join(L", "), track.Name(), outputs.size() == 1 ? outputs[0].OutputName : XStr(), {}};
}

// Returns the existing file of each output if the result of its rip is known, otherwise an empty path.
std::vector<XFileName> FindRippedFiles(const STCDTrack &track)
{
    std::vector<XFileName> files;
    for (const STTrackEncoder &output : track.lstTrackEncoders)
        files.push_back(output.EarlierResult && output.Replaceable.Contains(output.EarlierPath())
                            ? output.EarlierPath()
                            : XFileName());
    return files;
}

// Returns the part of the output's file that holds the track, in bytes of its audio.
ByteRange FindAudioInFile(const RipContext &rip, const STCDTrack &track, const STTrackEncoder &output)
{
    if (!output.IsCueImage())
        return {};
    int64_t frames = 0;
    for (const STCDTrack *const other : rip.Queue)
        for (const STTrackEncoder &part : other->lstTrackEncoders) {
            if (part.EncoderIndex != output.EncoderIndex)
                continue;
            frames += part.GapFrames;
            if (other == &track)
                return {frames * CDBytesPerFrame, (frames + track.Frames()) * CDBytesPerFrame};
            frames += other->Frames();
        }
    return {};
}

// Returns the model of the drive and its read offset, without blanks and slashes, as the cache stores it.
XStr DescribeReader(const RipContext &rip)
{
    XStr model = rip.Drive.driveDeviceName();
    model.Replace(L" ", L"_");
    model.Replace(L"/", L"_");
    return model + XStr::Printf(L"%+d", rip.Settings.SampleOffset);
}

// Whether two readers get the same audio from an undamaged disc. Those without a read offset shift it, and so
// did a drive whose offset was corrected since.
bool ReadAlike(const XStr &first, const XStr &second)
{
    const auto modelOf = [](const XStr &reader) {
        return reader.Text().substr(0, reader.Text().find_last_of(L"+-"));
    };
    const auto hasOffset = [](const XStr &reader) { return !reader.EndsWith(L"+0"); };
    return first == second || (hasOffset(first) && hasOffset(second) && modelOf(first) != modelOf(second));
}

// Whether the file of an earlier rip, which had this result, is better than this rip.
bool IsBetter(const XStr &earlierResult, const RippedAudio &audio, const TrackReadResult &read,
              const XStr &reader)
{
    const RipResult earlier = ParseRipResultText(earlierResult);
    // Methods that read once find no faults where the drive reads wrongly without an error. Repeated readings
    // are better, even if some places remained unclear.
    const bool hasFewerFaults =
        earlier.IsConfirmed() || (earlier.Secure == SecureStatus::Insecure && audio.FaultyFrames > 0 &&
                                  !(audio.HasUnmendedGaps && read.FaultyFrames <= audio.FaultyFrames));
    if (read.Result.Secure == SecureStatus::None && !read.Result.IsVerified() && audio.CRC != 0 &&
        audio.CRC != read.CRC && ReadAlike(audio.Reader, reader) && hasFewerFaults)
        return true;
    // A drive can read a scratch wrongly in the same way each time.
    if (!read.Result.IsUnreliable())
        return read.Result.IsDoubtful() && earlier.IsVerified();
    // A rip that read only once can't rule out wrong samples. It is better than one of a disc that has become
    // partly unreadable, or than other audio that all rips in Corrivex refute.
    if (!earlier.IsUnreliable())
        return earlier.Secure != SecureStatus::None || earlier.IsVerified() || read.HasUnreadFrames ||
               (read.Result.Secure == SecureStatus::None && audio.CRC != 0 && audio.CRC != read.CRC);
    if (read.HasUnreadFrames && audio.IsWhole)
        return true;
    // Repeated readings find more faults than single ones, which can't be compared with them.
    const bool isComparable =
        earlier.Secure != SecureStatus::None || read.Result.Secure == SecureStatus::None;
    return isComparable && audio.FaultyFrames > 0 && read.FaultyFrames > audio.FaultyFrames &&
           read.CRC != audio.CRC;
}

// Whether the earlier rip got other audio, and both only read once, so that any of them may have faults.
bool AreBothUnconfirmed(const XStr &earlierResult, const RippedAudio &audio, const TrackReadResult &read)
{
    const auto isUnconfirmed = [](const RipResult &result) {
        return result.Secure == SecureStatus::None && !result.IsVerified();
    };
    const RipResult earlier = ParseRipResultText(earlierResult);
    return isUnconfirmed(earlier) && !earlier.IsUnreliable() && isUnconfirmed(read.Result) &&
           !read.HasUnreadFrames && audio.CRC != 0 && audio.CRC != read.CRC;
}

// Whether the read offset may have shifted the audio, unlike that of the earlier file. If it is set, the disc
// can also be of another pressing. But one that was exact in another drive should be so in this one, too. The
// same drive shifts both by the same.
bool MayBeShifted(const STTrackEncoder &output, const TrackReadResult &read, const XStr &reader,
                  bool lacksOffset)
{
    const RipResult earlier = ParseRipResultText(*output.EarlierResult);
    const XStr &earlierReader = output.EarlierAudio.Reader;
    const bool isOfOtherDrive = !earlierReader.IsEmpty() && earlierReader != reader;
    if (read.Result.IsAccurate() || output.EarlierAudio.CRC == read.CRC || earlierReader == reader)
        return false;
    return lacksOffset ? earlier.IsVerified() || (isOfOtherDrive && !earlier.IsUnreliable())
                       : earlier.IsAccurate() && read.Result.IsVerified() && isOfOtherDrive;
}

// Returns the checksum of this part of the audio that the file decodes to, or 0 if it can't be decoded.
uint32_t CalculateFileCRC(const XStr &path, const ByteRange &part)
{
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    request.FileName = path;
    request.Flags = STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo;
    if (!LoadDecoderForFile(path, decoder, {}) || !decoder.Open(request))
        return 0;
    uint32_t crc = 0;
    int64_t position = 0;
    for (STQxAudioBlock block; !block.Last && position < part.End;) {
        KL::checkAbort();
        block = {};
        if (!decoder.DecodeBlock(block))
            return 0;
        const int64_t length = block.Length;
        const int64_t first = std::clamp<int64_t>(part.Begin - position, 0, length);
        const int64_t last = std::clamp<int64_t>(part.End - position, 0, length);
        if (last > first)
            crc = static_cast<uint32_t>(crc32_z(crc, block.Data + first, last - first));
        position += length;
    }
    return crc;
}

// Says why the earlier file was kept, and how to replace it.
XStr ExplainKeptFile(const STTrackEncoder &output, const TrackReadResult &read)
{
    const int32_t faultyFrames = output.EarlierAudio.FaultyFrames;
    const bool onlyEarlierCompared = read.Result.Secure == SecureStatus::None &&
                                     ParseRipResultText(*output.EarlierResult).Secure != SecureStatus::None;
    XStr text;
    if (onlyEarlierCompared) {
        text = L"This rip read the track only once, and got other audio than the earlier one, which compared "
               L"several readings";
        text += (faultyFrames > 0 ? XStr::Printf(L" (unclear frames: %d)", faultyFrames) : XStr()) +
                L". So the earlier file ";
    } else if (read.HasUnreadFrames && output.EarlierAudio.IsWhole) {
        text = L"The earlier rip could read places that can't be read any more, so its file ";
    } else if (AreBothUnconfirmed(*output.EarlierResult, output.EarlierAudio, read)) {
        text =
            L"This rip may have faults. The earlier one got other audio, but also read the track only once. "
            L"Its file ";
    } else {
        text = faultyFrames > 0 ? L"This rip has more faults than the earlier one, so the earlier file "
                                : L"This rip may have faults. The earlier one had found none, so its file ";
    }
    text += L"was kept, with its old tags and settings. To replace it anyway, ";
    if (!onlyEarlierCompared)
        return text + L"delete it and rip the track again.";
    text += faultyFrames > 0 ? L"clean the disc and " : L"";
    return text +
           L"rip the track with the method Secure (Options > Ripping Method), or delete the file first.";
}

XStr ExplainKeptFileOfShiftedRip(bool lacksOffset)
{
    return (lacksOffset ? XStr(L"The drive's read offset is not set, so this rip may be shifted.")
                        : XStr(L"This rip is shifted, so the drive's read offset may be wrong.")) +
           L" The earlier file was kept, with its old tags and settings. To replace it anyway, set the "
           L"offset "
           L"(Options > Ripping Method) and rip the track again, or delete the file first.";
}

// If an earlier rip with repeated readings got the same audio, a single reading needs no further ones.
void TakeEarlierStatus(const STCDTrack &track, TrackReadResult &read)
{
    for (const STTrackEncoder &output : track.lstTrackEncoders) {
        const RippedAudio &audio = output.EarlierAudio;
        if (!output.EarlierResult || audio.CRC == 0 || audio.CRC != read.CRC)
            continue;
        if (const RipResult earlier = ParseRipResultText(*output.EarlierResult);
            earlier.IsConfirmed() || audio.FaultyFrames > 0) {
            read.Result.Secure = earlier.Secure;
            read.FaultyFrames = audio.FaultyFrames;
        }
    }
}

STErrorInfo::Kinds KindOf(const RipResult &result)
{
    if (result.IsAccurate())
        return STErrorInfo::Accurate;
    if (result.Confidence < 0 || result.Secure == SecureStatus::Insecure)
        return STErrorInfo::Inaccurate;
    if (result.Secure == SecureStatus::SecureAfterReReading)
        return STErrorInfo::SecureWithWarning;
    return result.IsVerified() || result.Secure == SecureStatus::Secure ? STErrorInfo::Secure
                                                                        : STErrorInfo::Plain;
}

// Returns the shift that all verified tracks have in common.
std::optional<int32_t> FindCommonShift(const std::vector<std::optional<RipResult>> &results)
{
    std::set<int32_t> shifts;
    for (const std::optional<RipResult> &result : results)
        if (result && result->IsVerified())
            shifts.insert(result->PressingOffset);
    return shifts.size() == 1 ? std::optional(*shifts.begin()) : std::nullopt;
}

}   // namespace

DiscRip::DiscRip(const RipContext &rip, const XStr &logText, std::atomic<double> &speed)
    : rip_(rip), speed_(speed), logText_(logText),
      lacksOffset_(rip.Settings.SampleOffset == 0 && LacksDriveOffset(rip.Drive.name())),
      pool_(MaxPendingBlocks), checksums_(CountAudioTracks(rip.TOCs.CDTocCDExtraLBA))
{
}

bool DiscRip::Run()
{
    try {
        Prepare();
        for (size_t i = 0; i < rip_.Queue.size(); ++i)
            RipTrack(i);
        jobs_->WaitForAll();
        Finish();
        return true;
    } catch (const KL::user_abort &) {
        Abandon(true);
        return false;
    } catch (const StoppedBySetting &) {
    } catch (const std::exception &error) {
        const XStr line = XStr::FromUTF8(error.what());
        rip_.AddError({L"CD Ripper", {}, {}, {line.c_str()}});
        log_.Write({line.c_str()});
    }
    Abandon(false);
    return false;
}

void DiscRip::Prepare()
{
    rip_.Status.SetStatusMessage({});
    jobs_.emplace(rip_);
    XStr text = logText_;
    if (rip_.Settings.MayVerify) {
        corrivexRecord_ = LoadDiscRecord(rip_.TOCs.CDTocCDExtraLBA);
        // Without an answer, it is unknown whether the disc is in the database, so nothing is verified.
        if (!corrivexRecord_->IsAnswer()) {
            corrivexRecord_.reset();
            if (!GetCorrivexServer().IsEmpty()) {
                text += AddUnverifiedNote(L"Corrivex did not answer") + L"\r\n\r\n";
            }
        }
    }
    log_.Begin(corrivexRecord_.has_value(), text);
}

void DiscRip::RipTrack(size_t queueIndex)
{
    queueIndex_ = queueIndex;
    rip_.Folders.Update(*rip_.Queue[queueIndex]);
    // An encoder may change the name of its output, so these are listed before it starts.
    outputs_ = DescribeOutputs(*rip_.Queue[queueIndex]);
    rippedFiles_ = FindRippedFiles(*rip_.Queue[queueIndex]);
    current_ = &jobs_->Start(queueIndex);
    STCDTrack &track = current_->Record;
    rip_.Debug(XStr::Printf(L"Starting to rip track %i", track.TrackNumber));
    track.AdvanceStatus(TrackStatus::Ripping);
    std::optional<TrackReadResult> readResult = ReadTrack();
    if (readResult) {
        current_->WasAccepted = Accept(*readResult);
        results_.push_back(readResult->Result);
        StoreResult(*readResult, current_->WasAccepted);
        if (track.IsDeemphasized())   // so the checksum in the log is not that of the file
            log_.Write({(XStr(L"\tDSP Effects / Actions: ") + DeemphasisEffect).c_str()});
    } else {
        results_.push_back(std::nullopt);
    }
    KL::checkAbort();
    const bool wasSkipped = !readResult && track.ThisTrackUserCancelled;
    if (wasSkipped) {
        log_.Write({(L"\r\n" + track.Name() + L": Skipped").c_str()});
        STErrorInfo information = outputs_;
        information.Lines.Add(L"Skipped, so this rip has not saved the track.");
        information.WasSkipped = true;
        rip_.Status.AddErrorInfo({}, std::move(information), queueIndex_, 0);
        if (!std::ranges::all_of(track.lstTrackEncoders, &STTrackEncoder::HasRemainingFile))
            track.MarkLeftOut(STCDTrack::Skipped);
    }
    track.AdvanceStatus(current_->WasAccepted ? TrackStatus::Encoding
                        : wasSkipped          ? TrackStatus::Idle
                                              : TrackStatus::Error);
    track.Update(track.PCRipDone, 100);
    for (clCPUEncoder &job : current_->Jobs) {
        if (!readResult)
            job.Stop();
        else if (!current_->WasAccepted)
            job.SetErrorAfterConversion();
        job.EndInput();
    }
    // The errors of a failed track are listed once its jobs have ended, which the next track may delay.
    if (!readResult)
        std::ranges::for_each(current_->Jobs, &clCPUEncoder::WaitUntilFinished);
    std::exchange(current_, nullptr)->IsBeingRead = false;
}

// Returns nothing when the track failed or was skipped.
std::optional<TrackReadResult> DiscRip::ReadTrack()
try {
    ReadGapForImage();
    const STCDTrack &track = current_->Record;
    rip_.Debug(XStr(L"Ripping Method: ") + MethodNames[static_cast<int>(rip_.Settings.Method)]);
    const FrameRange range{static_cast<int32_t>(track.StartLBAAddress),
                           static_cast<int32_t>(track.EndLBAAddress)};
    const bool isVerified = corrivexRecord_ && track.TrackNumber != 0;
    hdcdSearch_.reset();
    if (!rip_.Settings.DisableTagWriting && ChosenTagElements(rip_.Settings.WriteTagElements).Find(L"HDCD"))
        hdcdSearch_.emplace();
    return MakeMethod({rip_.Drive, rip_.TOCs, rip_.Settings, pool_, *this, range, track.Name(),
                       isVerified ? &*corrivexRecord_ : nullptr})
        ->Rip();
} catch (const RipError &error) {
    AddError(XStr::FromUTF8(error.what()));
    return std::nullopt;
} catch (const TrackAbandoned &) {
    return std::nullopt;
}

// An image also contains the audio before track 1.
void DiscRip::ReadGapForImage()
{
    const STCDTrack &track = current_->Record;
    const auto image =
        std::ranges::find_if(track.lstTrackEncoders, [](const auto &output) { return output.GapFrames > 0; });
    const int32_t end = image == track.lstTrackEncoders.end() ? 0 : static_cast<int32_t>(image->GapFrames);
    missingGapBytes_ = int64_t{end} * CDBytesPerFrame;
    if (end == 0)
        return;
    XStr line;
    try {
        if (image->GapFrames >= MinHiddenTrackFrames && rip_.Tracks[0]->TrackNumber != 0)
            throw RipError(L"It is ignored according to the options, or the drive can't read it.");
        const RipRequest gap{rip_.Drive, rip_.TOCs, rip_.Settings, pool_, *this, {0, end}, L"Gap"};
        if (MakeMethod(gap)->Rip().Result.IsUnreliable())
            line = L"The audio before track 1 was not read reliably.";
    } catch (const RipError &error) {
        line = L"The image contains silence instead of the audio before track 1: " +
               XStr::FromUTF8(error.what());
        WriteSilentGap();
    }
    if (line.IsEmpty())
        return;
    rip_.AddError({image->Encoder, track.Name(), {}, {line.c_str()}});
    log_.Write({line.c_str()});
}

void DiscRip::WriteSilentGap()
{
    while (missingGapBytes_ > 0) {
        OnPoll();
        if (const RipBlockPointer block = pool_.Acquire(0)) {
            std::ranges::fill(block->Data, 0);
            block->Audio =
                std::span(block->Data).first(std::min<size_t>(missingGapBytes_, std::size(block->Data)));
            OnBlock(block);
        }
    }
}

// Applies the profile's rules for tracks that are insecure or not verified. If one of them cancels the rip,
// this throws StoppedBySetting.
bool DiscRip::Accept(TrackReadResult &read)
{
    const RipResult &result = read.Result;
    const RipSettings &settings = rip_.Settings;
    const bool isInsecure = result.Secure == SecureStatus::Insecure && !result.IsVerified();
    if (isInsecure && settings.SecureCancelIfInsecure) {
        constexpr const wchar_t *line = L"Track Ripped Insecurely, Cancelling Rip.";
        AddError(line);
        log_.Write({line});
        StoreResult(read, false);   // the window marks the track that has stopped the rip
        current_->Record.AdvanceStatus(TrackStatus::Idle);
        std::ranges::for_each(current_->Jobs, &clCPUEncoder::Stop);
        std::exchange(current_, nullptr)->IsBeingRead = false;
        jobs_->WaitForAll();   // the earlier tracks are kept
        throw StoppedBySetting();
    }
    const bool isRefused = isInsecure && settings.ErrorIfInsecure;
    if (isRefused || (!result.IsVerified() && settings.ErrorIfNotVerified)) {
        AddError(isRefused ? L"Track Ripped Insecurely." : L"Track Not Verified By Corrivex.");
        AddError(L"The options count this as an error, so the track was not saved.");
        return false;
    }
    if (result.Secure == SecureStatus::None && !result.IsUnreliable())
        TakeEarlierStatus(current_->Record, read);
    if (KeepBetterFiles(read))
        return true;
    isShifted_ |= lacksOffset_ && result.IsVerified() && !result.IsAccurate();
    if (result.IsUnreliable()) {   // the file is saved, but the user has to know
        const XStr faults =
            std::ranges::all_of(current_->Record.lstTrackEncoders, &STTrackEncoder::KeepsEarlierFile)
                ? L"The earlier file was kept. It may have audible faults, too." + ExplainRepair(read)
                : DescribeFaults(read, settings);
        AddError(faults);
        for (const STTrackEncoder &output : current_->Record.lstTrackEncoders)
            rip_.Journal.AddFault(output, faults);
    } else if (GetsOtherAudio(read)) {
        STErrorInfo error = outputs_;
        error.Lines.Add(
            L"This rip got other audio than the earlier one, and both read the track only once. So "
            L"it may have audible faults." +
            ExplainRepair(read));
        differingTracks_.emplace_back(queueIndex_, std::move(error));
    }
    ReportBetterFiles(read);
    return true;
}

// Existing files of a better rip are not replaced. Returns whether the track therefore has no faults in any
// output.
bool DiscRip::KeepBetterFiles(const TrackReadResult &read)
{
    STCDTrack &track = current_->Record;
    const XStr reader = DescribeReader(rip_);
    size_t kept = 0, faultless = 0;
    for (size_t i = 0; clCPUEncoder & job : current_->Jobs) {
        const XFileName &file = rippedFiles_[i];
        STTrackEncoder &output = track.lstTrackEncoders[i++];
        const bool isShifted = !file.IsEmpty() && MayBeShifted(output, read, reader, lacksOffset_);
        if (file.IsEmpty() ||
            !(isShifted || IsBetter(*output.EarlierResult, output.EarlierAudio, read, reader)))
            continue;
        // If the user has edited only the tags since, the audio is that of the rip, or of the kept file. A
        // result in the tags of the file belongs to its audio.
        RippedAudio &earlier = output.EarlierAudio;
        const uint32_t crc = CalculateFileCRC(file, FindAudioInFile(rip_, track, output));
        const bool isKnown = output.IsEarlierResultTagged || crc == earlier.CRC || crc == earlier.FileCRC;
        if (!output.IsEarlierFileUnchanged && (crc == 0 || !isKnown))
            continue;
        earlier.FileCRC = crc;
        // The new image can be better elsewhere, so none is lost.
        const XStr line = output.IsCueImage() ? L"This track may be better in the earlier image, which was "
                                                L"kept. The new one has another name."
                          : isShifted ? ExplainKeptFileOfShiftedRip(lacksOffset_)
                                      : ExplainKeptFile(output, read);
        ++kept;
        faultless += output.EarlierAudio.FaultyFrames == 0 &&
                     (isShifted || !AreBothUnconfirmed(*output.EarlierResult, output.EarlierAudio, read));
        STErrorInfo information{output.Encoder, track.Name(), file, {line.c_str()}};
        // An image is one file, even if several of its tracks were better.
        information.KeptEarlierFile = !KeepsEarlierImage(rip_, output.EncoderIndex);
        output.WasBetterInImage = output.IsCueImage();
        if (!output.IsCueImage())
            job.KeepEarlierFile();
        rip_.Status.AddErrorInfo({}, std::move(information), queueIndex_, 0);
        log_.Write({(L"\t" + file + L": " + line).c_str()});
    }
    if (kept > 0 && kept < rippedFiles_.size())
        outputs_ = DescribeOutputs(track);
    return faultless == rippedFiles_.size();
}

// Whether the audio differs from that of all earlier rips although nothing speaks for one of them.
bool DiscRip::GetsOtherAudio(const TrackReadResult &read) const
{
    const XStr reader = DescribeReader(rip_);
    const std::vector<RippedFile> &earlier = current_->Record.EarlierRips;
    return std::ranges::any_of(earlier,
                               [&](const RippedFile &file) {
                                   return file.Result && ReadAlike(file.Audio.Reader, reader) &&
                                          AreBothUnconfirmed(*file.Result, file.Audio, read);
                               }) &&
           std::ranges::none_of(earlier, [&](const RippedFile &file) { return file.Audio.CRC == read.CRC; });
}

// On a scratched disc, some tracks get other audio than before. On another pressing, all do.
void DiscRip::ReportDifferingTracks()
{
    if (differingTracks_.size() > 1 && differingTracks_.size() == results_.size())
        rip_.AddError(
            {L"CD Ripper",
             {},
             {},
             {L"All tracks got other audio than in the earlier rip. That is normal if this is another "
              L"copy of the disc. Otherwise, they may have faults: rip them with the method Secure "
              L"(Options > Ripping Method)."}});
    else
        for (auto &[queueIndex, error] : differingTracks_)
            rip_.Status.AddErrorInfo(std::move(error), {}, queueIndex, 0);
    differingTracks_.clear();
}

// After a correction, the earlier file stays beside the new one, and the user would delete it as outdated.
void DiscRip::ReportBetterFiles(const TrackReadResult &read)
{
    const XStr reader = DescribeReader(rip_);
    for (const STTrackEncoder &output : current_->Record.lstTrackEncoders) {
        const auto better = std::ranges::find_if(output.RemainingFiles, [&](const RippedFile &file) {
            return file.Result && IsBetter(*file.Result, file.Audio, read, reader) &&
                   !AreBothUnconfirmed(*file.Result, file.Audio, read);
        });
        if (!output.KeepsEarlierFile && better != output.RemainingFiles.end())
            AddError(L"The file of an earlier rip is better: '" + better->Path +
                     L"'. To give it the new tags, open it with \"Edit tags\" in the file manager.");
    }
}

bool DiscRip::FindHDCD()
try {
    return hdcdSearch_ && hdcdSearch_->Find();
} catch (const KL::user_abort &) {
    throw;
} catch (const std::runtime_error &error) {
    OnInformation(XStr::FromUTF8(error.what()));
    return false;
}

void DiscRip::StoreResult(const TrackReadResult &readResult, bool accepted)
{
    STCDTrack &track = current_->Record;
    const bool isVerified = corrivexRecord_ && track.TrackNumber != 0;
    if (readResult.VerifiedTrack != 0)
        checksums_[readResult.VerifiedTrack - 1] = readResult.Checksums;
    for (STTrackEncoder &output : track.lstTrackEncoders)
        output.Audio = {.FaultyFrames = readResult.FaultyFrames,
                        .CRC = readResult.CRC,
                        .Reader = DescribeReader(rip_),
                        .HasUnmendedGaps = readResult.HasUnmendedGaps,
                        .IsWhole = !readResult.HasUnreadFrames};
    if (std::ranges::all_of(track.lstTrackEncoders, &STTrackEncoder::KeepsEarlierFile)) {
        // The window marks the track according to the file that it has. If nothing confirms that one, either,
        // the track still has to be ripped again.
        const STTrackEncoder &kept = track.lstTrackEncoders[0];
        track.MetaData.SetValue(L"CorrivexResult",
                                AreBothUnconfirmed(*kept.EarlierResult, kept.EarlierAudio, readResult)
                                    ? MakeRipResultText(readResult.Result, readResult.MatchedChecksum)
                                    : *kept.EarlierResult);
        if (kept.EarlierAudio.CRC != 0)
            track.MetaData.SetValue(L"_CRC", XStr::Hex32(kept.EarlierAudio.CRC));
        return;
    }
    const XStr text = MakeRipResultText(readResult.Result, readResult.MatchedChecksum);
    for (const STTrackEncoder &output : track.lstTrackEncoders)
        rip_.Journal.AddResult(output, text);
    const bool isHDCD = accepted && FindHDCD();
    track.MetaData.Edit([&](NTag &tags) {
        if (isVerified)
            tags.SetValue(L"CorrivexDiscID",
                          MakeVerifiedTrackId(rip_.TOCs.CDTocCDExtraLBA, track.TrackNumber));
        tags.SetValue(L"CorrivexResult", text);
        tags.RemoveByName(L"_CRC");
        if (accepted && readResult.CRC != 0)
            tags.Add(L"_CRC", XStr::Hex32(readResult.CRC));
        tags.RemoveByName(L"_HDCD");
        if (isHDCD)
            tags.Add(L"_HDCD", L"Yes");
    });
}

void DiscRip::Finish()
{
    wereFilesMoved_ = true;
    MoveRippedFiles(rip_);
    for (auto &[encoder, batch] : jobs_->Batches()) {
        KL::checkAbort();
        FinishBatch(rip_, encoder, batch, jobs_->SlotCount());
    }
    KL::checkAbort();
    if (corrivexRecord_)
        RecordVerificationResults(rip_.TOCs.CDTocCDExtraLBA, checksums_, rip_.Drive.name());
    const auto wasReadOnce = [](const std::optional<RipResult> &result) {
        return result && result->Confidence == RipResult::NotInDatabase &&
               result->Secure == SecureStatus::None;
    };
    if (std::ranges::any_of(results_, wasReadOnce))
        AddUnverifiedNote(L"Corrivex does not know the disc");
    // If one track is exact, others that are shifted come from another pressing.
    const bool hasExactTrack = std::ranges::any_of(
        results_, [](const std::optional<RipResult> &result) { return result && result->IsAccurate(); });
    if (isShifted_ && !hasExactTrack) {
        XStr line =
            L"The drive's read offset is not set, so the audio may be shifted by some samples. To get exact "
            L"files, set it (Options > Ripping Method), and rip the disc again.";
        if (const std::optional<int32_t> offset = FindCommonShift(results_))
            line += XStr::Printf(
                RememberSuggestedOffset(rip_.Drive.name(), *offset,
                                        GetVerificationRecordName(rip_.TOCs.CDTocCDExtraLBA))
                    ? L" This disc and an earlier one suggest %+d, so that is probably the offset."
                    : L" This disc suggests %+d. If another disc does, too, that is probably the offset.",
                *offset);
        rip_.AddError({L"CD Ripper", {}, {}, {line.c_str()}});
    }
    ReportDifferingTracks();
    log_.Write({L"", L"--------------", L""});
    LogMissingFiles();
    LogErrors();
    log_.End(results_);
}

// Returns the note.
XStr DiscRip::AddUnverifiedNote(const XStr &reason)
{
    XStr line = reason + L", so the tracks were not verified.";
    rip_.AddError({}, {.Title = L"Corrivex",
                       .Source = {},
                       .Destination = {},
                       .Lines = {line.c_str()},
                       .WhyUnverified = reason});
    return line;
}

void DiscRip::LogErrors()
{
    XStrList lines;
    for (const STErrorInfo &error : rip_.Status.GetErrors())
        for (const XStr &line : error.Lines)
            lines.Add((error.Source.IsEmpty() ? error.Title : error.Source) + L": " +
                      WithoutFunctionName(line));
    if (lines.IsEmpty())
        return;
    lines.Add({});
    log_.Write(lines);
}

// The section of a track tells how it was read. It may have no file all the same, as on a full disk.
void DiscRip::LogMissingFiles()
{
    XStrList lines;
    for (size_t i = 0; i < results_.size(); ++i) {
        const std::vector<STTrackEncoder> &outputs = rip_.Queue[i]->lstTrackEncoders;
        size_t missing = 0;
        for (const STTrackEncoder &output : outputs) {
            // It has its final name, where an older file may have stayed, or still the temporary one.
            const bool isThere = output.HasFile && WritesFile(output.OutputName) &&
                                 ((FileExists(output.OutputName) && !output.HasEarlierFile()) ||
                                  FileExists(output.TemporaryName));
            if (!results_[i] || output.IsComplete || output.KeepsEarlierFile || isThere)
                continue;
            lines.Add(rip_.Queue[i]->Name() + L": no file was kept for " + output.Encoder + L".");
            ++missing;
        }
        if (missing > 0 && missing == outputs.size())
            rip_.Status.RemoveInformation(i);
    }
    if (!lines.IsEmpty())
        log_.Write(lines);
}

void DiscRip::Abandon(bool byUser)
{
    const KL::noAbortScope mustComplete;
    ReportDifferingTracks();
    if (jobs_) {
        jobs_->StopAll();
        if (!wereFilesMoved_)
            MoveRippedFiles(rip_);
        for (const auto &[encoder, batch] : jobs_->Batches())
            AbandonBatch(rip_, encoder, batch);
        LogMissingFiles();
    }
    log_.Abandon(byUser);
}

void DiscRip::AddError(const XStr &line)
{
    rip_.Debug(L"*** Error: " + line);
    STErrorInfo error = outputs_;
    error.Lines.Add(line);
    rip_.Status.AddErrorInfo(std::move(error), {}, queueIndex_, 0);
}

void DiscRip::AddInformation(const XStrList &lines, STErrorInfo::Kinds kind)
{
    STErrorInfo information = outputs_;
    information.Lines = lines;
    information.Kind = kind;
    rip_.Status.AddErrorInfo({}, std::move(information), queueIndex_, 0);
}

void DiscRip::OnLogSection(const XStrList &lines, const RipResult &result)
{
    XStrList section = {L""};
    section.Append(lines);
    log_.Write(section);
    if (rip_.Settings.NoLogAddToInfo)
        return;
    // The window names the track above these lines, and may number it differently.
    XStrList information = lines;
    information[0].ReplacePrefix(current_->Record.Name() + L": ", {});
    AddInformation(information, missingGapBytes_ == 0 ? KindOf(result) : STErrorInfo::Plain);
}

void DiscRip::OnBlock(const RipBlockPointer &block)
{
    const bool isGap = missingGapBytes_ > 0;
    if (isGap)
        missingGapBytes_ -= std::ssize(block->Audio);
    else if (hdcdSearch_)
        hdcdSearch_->Add(block->Audio);
    for (size_t i = 0; clCPUEncoder & job : current_->Jobs)
        if (current_->Record.lstTrackEncoders[i++].GapFrames > 0 || !isGap)
            job.PushBlock(block);
}

// While the track is being read, a job can only have finished because it failed.
void DiscRip::OnPoll()
{
    jobs_->Poll();
    KL::checkAbort();
    if (current_->Record.ThisTrackUserCancelled || current_->AreAllFinished())
        throw TrackAbandoned();
}

void DiscRip::OnProgress(TrackStatus stage, int32_t progress)
{
    STCDTrack &track = current_->Record;
    track.Update(track.PCRipDone, progress);
    track.AdvanceStatus(stage);
}
