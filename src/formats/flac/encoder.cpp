/*
 * Encodes PCM audio into a native FLAC file by driving the FLAC library's stream encoder. Begin
 * checks the format, opens the file, and passes the settings and metadata blocks to the library;
 * Encode then passes on the samples, and End finishes the stream. The library returns the encoded
 * bytes through write_callback, which writes them to file_ and also counts frames and bytes and
 * collects seek points. If the audio turns out much longer than expected, End puts those points
 * into the finished file. The first file error is kept in writeError_ until FailWriting reports
 * it.
 */
#include "formats/flac/encoder.h"

#include "audio/integer_samples.h"
#include "core/byte_order.h"
#include "core/files/files.h"
#include "formats/flac/channel_mask.h"
#include "formats/flac/metadata.h"
#include "formats/flac/verify.h"
#include "tags/tag.h"

#include <algorithm>

// The library exports these functions, but its headers do not declare them.
extern "C" FLAC__bool FLAC__stream_encoder_disable_constant_subframes(FLAC__StreamEncoder *, FLAC__bool);
extern "C" FLAC__bool FLAC__stream_encoder_disable_fixed_subframes(FLAC__StreamEncoder *, FLAC__bool);

namespace
{

constexpr uint32_t BlockSize = 4608;   // the largest that the FLAC subset allows up to 48 kHz
// Used for the library's table in AddMetadata and for the points collected in write_callback, so
// both have the same spacing.
constexpr uint32_t SeekPointSeconds = 10;

// One row of encoder settings, which ConfigureEncoder passes to the library. EstimateFileSize
// needs only the typical size.
struct Level {
    const wchar_t *Option;
    bool MidSide;
    bool LooseMidSide;
    bool ExhaustiveSearch;
    uint32_t LPCOrder;
    uint32_t MinPartitionOrder;
    uint32_t MaxPartitionOrder;
    int64_t TypicalSize;   // for estimates: the encoded size of audio that has TypicalPCMSize before
    bool IsUncompressed = false;
};
constexpr int64_t TypicalPCMSize = 474;
constexpr Level Levels[] = {
    {L"compression-level-0", false, false, false, 0, 2, 2, 348},
    {L"compression-level-1", true, true, false, 0, 2, 2, 331},
    {L"compression-level-2", true, false, false, 0, 0, 3, 329},
    {L"compression-level-3", false, false, false, 6, 3, 3, 328},
    {L"compression-level-4", true, true, false, 8, 3, 3, 312},
    {L"compression-level-6", true, false, false, 8, 0, 4, 310},
    {L"compression-level-7", true, false, true, 8, 0, 6, 309},
    {L"compression-level-8", true, false, true, 12, 0, 6, 309},
    {L"uncompressed", false, false, false, 0, 0, 0, TypicalPCMSize, true},
    {L"compression-level-5", true, false, false, 8, 3, 3, 311},   // the default: see ChooseLevel
};

// Returns the least sample size that holds the valid bits and that a frame header can state, since players
// may not support other sizes.
uint32_t ChooseBitsPerSample(const XWaveFormat &format)
{
    // Must stay in ascending order, since lower_bound does a binary search. 18 valid bits give 20,
    // and 24 give 24.
    constexpr uint32_t widths[] = {8, 12, 16, 20, 24, 32};
    return *std::ranges::lower_bound(widths, format.ValidBits());
}

// Without an option for the level, returns the last one.
const Level &ChooseLevel(const XListElementValue &options)
{
    // If the options name several levels, the one that comes first in the table wins.
    const auto chosen =
        std::ranges::find_if(Levels, [&](const Level &level) { return options.Contains(level.Option); });
    return chosen == std::end(Levels) ? *std::prev(chosen) : *chosen;
}

// Returns the length of the audio that will arrive. If it is unknown, 20 minutes are assumed.
uint64_t ExpectedFrames(const STQxAudioInfo &info)
{
    const uint64_t rate = info.WFXEx.nSamplesPerSec;
    // A negative length counts as 0. Fewer than 1000 frames are treated as an unknown length: at
    // 44100 Hz, the result is then 52,920,000 frames.
    const uint64_t frames = static_cast<uint64_t>(std::max<int64_t>(info.Lengthmsec, 0)) * rate / 1000;
    return frames < 1000 ? rate * 60 * 20 : frames;
}

// Adds up the UTF-8 texts and the binary data of the tags, plus a reserve. AddMetadata uses the
// result as a lower limit for the padding, so that large tags find room without a rewrite of the
// file.
uint64_t EstimateTagSize(const XMem &tagData)
{
    NTag tags;
    tags.FromRaw(tagData);
    uint64_t size = 2048;
    for (const STInternalTag &element : tags.Tags)
        size += element.Name.ToUTF8().size() + element.Value.ToUTF8().size() + element.Data.size() + 4;
    return size;
}

// Converts the positions to another sample rate. The sheet is then no longer marked as that of a CD, since
// the rules for CDs hold only at 44.1 kHz.
void ConvertPositions(FLAC::Metadata::CueSheet &sheet, uint32_t fromRate, uint32_t toRate)
{
    constexpr FLAC__byte leadOut = 255;   // 170 on a CD
    // Adding half the divisor rounds to the nearest frame. From 44100 to 48000 Hz, 588 frames
    // become 640. fromRate must not be 0, which ReadCueSheetToKeep ensures.
    const auto convert = [&](uint64_t frames) { return (frames * toRate + fromRate / 2) / fromRate; };
    sheet.set_is_cd(false);
    sheet.set_lead_in(0);
    for (uint32_t i = 0; i < sheet.get_num_tracks(); ++i) {
        FLAC::Metadata::CueSheet::Track track = sheet.get_track(i);
        track.set_offset(convert(track.get_offset()));
        // The last track of a sheet is the lead-out. Its number depends on whether the sheet is
        // that of a CD, so it has to change together with the mark.
        if (i + 1 == sheet.get_num_tracks())
            track.set_number(leadOut);
        // Index offsets are relative to the start of their track, so they can be scaled
        // independently of it.
        for (uint32_t number = 0; number < track.get_num_indices(); ++number) {
            FLAC__StreamMetadata_CueSheet_Index index = track.get_index(number);
            index.offset = convert(index.offset);
            track.set_index(number, index);
        }
        // The track and its indices are copies. Without set_index and set_track, the sheet would
        // keep the old positions.
        sheet.set_track(i, track);
    }
}

// Returns the source's CUESHEET block, with the positions for the output's sample rate. They are valid only
// while the length stays the same. The library does not encode with a sheet that breaks its rules.
std::unique_ptr<FLAC::Metadata::CueSheet> ReadCueSheetToKeep(const STQxEncoderFluid &conversion)
{
    const std::string path = PathToOS(conversion.Source);
    auto sheet = std::make_unique<FLAC::Metadata::CueSheet>();
    FLAC::Metadata::StreamInfo old;
    // Reading fails if the source is not a FLAC file or has no cue sheet. That is no error: the
    // output simply gets none. The check for a rate of 0 protects the divisions below.
    if (!FLAC::Metadata::get_cuesheet(path.c_str(), *sheet) ||
        !FLAC::Metadata::get_streaminfo(path.c_str(), old) || old.get_sample_rate() == 0)
        return nullptr;
    const uint32_t oldRate = old.get_sample_rate(), rate = conversion.Info->WFXEx.nSamplesPerSec;
    // The lengths are compared in milliseconds, since the sample rates may differ. A difference of
    // 1 ms is tolerated because of rounding: 441,441 samples at 44100 Hz are 10010 ms.
    const auto lengthMs = static_cast<int64_t>(old.get_total_samples() * 1000 / oldRate);
    if (conversion.MovesAudio || std::abs(lengthMs - conversion.Info->Lengthmsec) > 1)
        return nullptr;
    if (rate != oldRate)
        ConvertPositions(*sheet, oldRate, rate);
    // Checked after the conversion, and by the rules for CDs only if the sheet is still marked as
    // one. Passing an illegal sheet on would make init fail, and with it the whole conversion.
    return sheet->is_legal(sheet->get_is_cd()) ? std::move(sheet) : nullptr;
}

}   // namespace

const EncoderDescription &clEncoder_FLAC::Describe() const
{
    // The order of the choices matters. ConfigureEncoder takes choice 0 of the second option as
    // subset only, and the sizes in AddMetadata follow the choices of the first.
    static constexpr ModuleOption options[] = {
        {L"FLAC IDTag Padding",
         L"CodecOptions\\FLACPadding",
         {L"4 KB", L"1 KB", L"8 KB", L"16 KB", L"32 KB", L"64 KB", L"128 KB", L"256 KB", L"512 KB"}},
        {L"FLAC Subset Encoding",
         L"CodecOptions\\FLACSubset",
         {L"Encode Subset Only (more compatible)", L"Allow Non-Subset (less compatible)"}},
    };
    static constexpr EncoderDescription description = {
        .Extension = L".flac", .IsLossless = true, .Options = options};
    return description;
}

XStr clEncoder_FLAC::ComponentVersion() const
{
    return XStr(L"FLAC ") + XStr::FromUTF8(FLAC__VERSION_STRING);
}

int64_t clEncoder_FLAC::EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                                         int64_t milliseconds)
{
    // Scales the PCM size by the typical ratio of the level. A minute at 176,400 bytes per second
    // is 10,584,000 bytes, of which the default level leaves 10,584,000 * 311 / 474 = 6,944,354.
    return info.WFXEx.nAvgBytesPerSec * milliseconds / 1000 * ChooseLevel(options).TypicalSize /
           TypicalPCMSize;
}

bool clEncoder_FLAC::Begin(STQxEncoderFluid &conversion)
{
    // The counters and seek points describe a single file, so they must start afresh before init,
    // which already calls write_callback.
    encodedFrames_ = audioBytes_ = 0;
    seekPoints_.clear();
    writeError_.Clear();
    if (source_->nChannels == 0 || source_->nChannels > FLAC__MAX_CHANNELS)
        return Fail(L"Error input channel count more than FLAC can handle.");
    if (source_.GetFormatTag() != FormatTag::PCM)
        return FailForSampleType(L"Error FLAC accepts only PCM audio source.");
    if (source_->wBitsPerSample > FLAC__MAX_BITS_PER_SAMPLE)
        return Fail(
            XStr::Printf(L"Error FLAC limited to maximum %u bits per sample", FLAC__MAX_BITS_PER_SAMPLE));
    if (!file_.Create(conversion.Destination))
        return Fail(L"Error unable to open File '" + conversion.Destination + L"' for writing.");
    // The order matters from here on. ConfigureEncoder needs encodedBits_, and AddMetadata needs
    // expectedFrames_. The library accepts settings and metadata only before init, and init writes
    // the first blocks, for which the file must be open.
    encodedBits_ = ChooseBitsPerSample(source_);
    expectedFrames_ = ExpectedFrames(*conversion.Info);
    ConfigureEncoder();
    AddMetadata(conversion);
    const FLAC__StreamEncoderInitStatus status = init();
    return status == FLAC__STREAM_ENCODER_INIT_STATUS_OK || FailInit(status);
}

// Sets each value anew for every file, since finish resets the library's settings to their
// defaults.
void clEncoder_FLAC::ConfigureEncoder()
{
    const Level &level = ChooseLevel(options_);
    const bool isStereo = source_->nChannels == 2;
    // With the subset required, init refuses parameters outside it, and FailInit then explains the
    // option.
    set_streamable_subset(ChosenOption(L"CodecOptions\\FLACSubset") == 0);
    set_channels(source_->nChannels);
    set_bits_per_sample(encodedBits_);
    set_sample_rate(source_->nSamplesPerSec);
    set_blocksize(BlockSize);
    // Mid/side coding is defined only for two channels.
    set_do_mid_side_stereo(isStereo && level.MidSide);
    set_loose_mid_side_stereo(isStereo && level.LooseMidSide);
    set_do_exhaustive_model_search(level.ExhaustiveSearch);
    set_max_lpc_order(level.LPCOrder);
    set_min_residual_partition_order(level.MinPartitionOrder);
    set_max_residual_partition_order(level.MaxPartitionOrder);
    // Without constant and fixed subframes, and with an LPC order of 0, only verbatim subframes
    // remain, which store the samples as they are.
    FLAC__stream_encoder_disable_constant_subframes(encoder_, level.IsUncompressed);
    FLAC__stream_encoder_disable_fixed_subframes(encoder_, level.IsUncompressed);
}

// Adds a seek table, the channel mask, the cue sheet of the source if it fits, and padding for the tags. The
// library fills in the seek points while encoding. Those after the end of shorter audio stay empty.
void clEncoder_FLAC::AddMetadata(const STQxEncoderFluid &conversion)
{
    constexpr uint64_t maxPaddingBlock = 0xFFFFF8;   // the largest size of a block that is a multiple of 8
    // In KB, in the order of the setting's choices.
    static constexpr uint64_t minPadding[] = {4, 1, 8, 16, 32, 64, 128, 256, 512};
    auto seekTable = std::make_unique<FLAC::Metadata::SeekTable>();
    // Makes a placeholder every ten seconds up to the expected end. For the 20 minutes of an
    // unknown length, that is 120 points. The space has to be reserved now, because the table
    // precedes the audio.
    seekTable->template_append_spaced_points_by_samples(SeekPointSeconds * source_->nSamplesPerSec,
                                                        expectedFrames_);
    metadata_.push_back(std::move(seekTable));
    if (const std::string channelMask = ChannelMaskComment(source_); !channelMask.empty()) {
        auto comments = std::make_unique<FLAC::Metadata::VorbisComment>();
        comments->append_comment({ChannelMaskName, channelMask.c_str()});
        metadata_.push_back(std::move(comments));
    }
    if (auto sheet = ReadCueSheetToKeep(conversion))
        metadata_.push_back(std::move(sheet));

    const uint32_t setting = ChosenOption(L"CodecOptions\\FLACPadding");
    // Takes the larger of the estimate and the chosen size. A setting beyond the table falls back
    // to the first entry, 4 KB.
    uint64_t padding = std::max(EstimateTagSize(conversion.TagData),
                                minPadding[setting < std::size(minPadding) ? setting : 0] * 1024);
    // The size of a block has only 24 bits, so larger padding is split. 20,000,000 bytes become
    // blocks of 16,777,208 and 3,222,792 bytes, to which their headers are added.
    for (; padding > 0; padding -= std::min(padding, maxPaddingBlock))
        metadata_.push_back(std::make_unique<FLAC::Metadata::Padding>(std::min(padding, maxPaddingBlock)));

    std::vector<FLAC::Metadata::Prototype *> blocks;
    for (const auto &block : metadata_)
        blocks.push_back(block.get());
    // The library refers to the blocks themselves until finish. metadata_ therefore owns them, and
    // End clears it only after that call.
    set_metadata(blocks.data(), static_cast<uint32_t>(blocks.size()));
}

bool clEncoder_FLAC::FailInit(FLAC__StreamEncoderInitStatus status)
{
    if (status == FLAC__STREAM_ENCODER_INIT_STATUS_NOT_STREAMABLE) {
        Fail(L"Input parameters not possible to encode in FLAC subset format.");
        Fail(L"Non-subset FLAC files may not be playable on hardware players.");
        return Fail(L"Toggle FLAC subset encoding option to encode anyway.");
    }
    // init already writes to the file, so a full disk, for example, can show up here. The system's
    // reason says more than the status of the library.
    if (!writeError_.IsEmpty())
        return FailWriting();
    XStr reason = XStr::FromUTF8(FLAC__StreamEncoderInitStatusString[status]);
    // This status only says that the encoder is in an error state, so the state is added to the
    // message.
    if (status == FLAC__STREAM_ENCODER_INIT_STATUS_ENCODER_ERROR)
        reason += L"," + XStr::FromUTF8(get_state().as_cstring());
    Fail(L"Destination file: " + file_.Path());
    Fail(L"WFX: " + source_.ToText());
    return Fail(L"Error initializing FLAC encoder (" + reason + L").");
}

// Prefers the stored file error. Without one, the failure arose in the library, and its state is
// the only reason available.
bool clEncoder_FLAC::FailWriting()
{
    if (writeError_.IsEmpty())
        return Fail(L"FLAC encoder reported '" + XStr::FromUTF8(get_state().as_cstring()) + L"'.");
    return Fail(L"Unable to write to file '" + file_.Path() + L"', reason: " + writeError_);
}

bool clEncoder_FLAC::Encode(XAudioBlock &audio, STQxAudioBlock &block)
{
    // Samples of all channels together. The cast makes the multiplication 64 bits wide on 64-bit
    // systems. process_interleaved, in contrast, takes the count per channel.
    const size_t count = size_t{audio.Frames()} * source_->nChannels;
    samples_.resize(count);
    UnpackSamples(audio.Data(), count, source_->wBitsPerSample, samples_.data());
    // Valid bits are at the upper end of a sample, while the library expects them at the lower
    // end. 24 valid bits in 32 are shifted right by 8; signed values keep their sign. Without
    // empty bits, the loop is skipped.
    if (const uint32_t emptyBits = source_->wBitsPerSample - encodedBits_)
        for (FLAC__int32 &sample : samples_)
            sample >>= emptyBits;
    if (!process_interleaved(samples_.data(), audio.Frames()))
        return FailWriting();
    // End does the verification but receives no block, so the text has to be set with the last
    // one.
    if (block.Last && options_.Contains(L"verify"))
        block.ActionText = L"FLAC Encoder: Verifying Written File...";
    return true;
}

bool clEncoder_FLAC::End(STQxEncoderFluid &conversion)
{
    // Writes the remaining audio, then goes back to complete STREAMINFO and the seek table. The
    // file and the metadata blocks must therefore exist until it returns.
    const bool isFinished = finish();
    // Closing can fail too. An earlier error is kept, since it is the cause.
    if (!file_.Close() && writeError_.IsEmpty())
        writeError_ = GetLastErrorText();
    metadata_.clear();
    // The conversion has already failed elsewhere, so neither a second message nor the work on an
    // incomplete file is useful.
    if (conversion.Error)
        return true;
    if (!isFinished || !writeError_.IsEmpty())
        return FailWriting();
    // The seek table was made for the expected length, and is replaced if the audio is over 10 % longer.
    if (encodedFrames_ * 10 > expectedFrames_ * 11)
        ReplaceSeekTable();
    if (!options_.Contains(L"verify"))
        return true;
    // Comes after the possible change of the seek table, so the file is checked in its final
    // state.
    if (!VerifyFLACFile(file_.Path()))
        return Fail(L"Error audio file failed verification '" + file_.Path() + L"'.");
    StdReportInfo(PassedVerificationMessage, report_);
    return true;
}

// A failure is only reported and does not fail the conversion, since a seek table is optional in
// FLAC. The file must be closed before, because it is opened again here.
void clEncoder_FLAC::ReplaceSeekTable()
try {
    FlacMetadata::Block table{FlacMetadata::SeekTable, {}};
    // Each point takes 18 bytes. Its offset counts from the first audio frame, so it stays right
    // even if the metadata change in size.
    for (const FLAC__StreamMetadata_SeekPoint &point : seekPoints_) {
        AppendBigEndian(table.Data, point.sample_number, 8);
        AppendBigEndian(table.Data, point.stream_offset, 8);
        AppendBigEndian(table.Data, point.frame_samples, 2);
    }
    XFile file;
    if (!file.OpenUpdateMedia(file_.Path()))
        throw std::runtime_error("Could not open file for writing");
    PendingEdit edit(file);
    FlacMetadata metadata(edit);
    std::erase_if(metadata.Blocks, [](const auto &block) { return block.Type == FlacMetadata::SeekTable; });
    // STREAMINFO must remain the first block. The constructor of FlacMetadata guarantees that it
    // exists, so position 1 is valid.
    metadata.Blocks.insert(metadata.Blocks.begin() + 1, std::move(table));
    metadata.Write();
    edit.Commit();
} catch (const std::runtime_error &error) {
    StdReportInfo(L"Could not update FLAC seek table: " + XStr::FromUTF8(error.what()), report_);
}

FLAC__StreamEncoderWriteStatus clEncoder_FLAC::write_callback(const FLAC__byte *bytes, size_t count,
                                                              uint32_t frames, uint32_t)
{
    if (!file_.Write(bytes, count)) {
        // Keeps the first reason, and reads it at once, before another call can replace the
        // system's last error.
        if (writeError_.IsEmpty())
            writeError_ = GetLastErrorText();
        return FLAC__STREAM_ENCODER_WRITE_STATUS_FATAL_ERROR;
    }
    // Also applies when finish rewrites the blocks, so audioBytes_ counts nothing but audio.
    if (frames == 0)   // metadata
        return FLAC__STREAM_ENCODER_WRITE_STATUS_OK;
    // True for the frame that contains the next multiple of ten seconds. At 44100 Hz and 4608
    // samples per frame, the first point is at 0, and the second at 437,760, because that frame
    // extends to 442,368 and so covers 441,000.
    if (encodedFrames_ + frames > seekPoints_.size() * SeekPointSeconds * source_->nSamplesPerSec)
        seekPoints_.push_back({encodedFrames_, audioBytes_, frames});
    // Only now, since a seek point states where its frame begins.
    encodedFrames_ += frames;
    audioBytes_ += count;
    return FLAC__STREAM_ENCODER_WRITE_STATUS_OK;
}

// Together with tell_callback, this lets the library return to blocks whose values are known only
// at the end.
FLAC__StreamEncoderSeekStatus clEncoder_FLAC::seek_callback(FLAC__uint64 offset)
{
    return file_.Seek(static_cast<int64_t>(offset)) ? FLAC__STREAM_ENCODER_SEEK_STATUS_OK
                                                    : FLAC__STREAM_ENCODER_SEEK_STATUS_ERROR;
}

FLAC__StreamEncoderTellStatus clEncoder_FLAC::tell_callback(FLAC__uint64 *offset)
{
    *offset = static_cast<FLAC__uint64>(file_.Tell());
    return FLAC__STREAM_ENCODER_TELL_STATUS_OK;
}
