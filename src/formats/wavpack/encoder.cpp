/*
 * Packs PCM audio, or DSD audio embedded in 24-bit samples, into a WavPack file and, if asked, a
 * correction file. Begin opens the outputs, configures the library and hands over a RIFF header
 * without sizes. Encode turns each block into 32-bit integers for the library, which passes
 * finished blocks to WriteBlock. End flushes the stream and goes back to the first blocks to enter
 * the length, using the block sizes that WriteBlock noted in each Output. isDSD_, set in Begin,
 * decides on the RIFF data, the MD5 sum and the sample layout together.
 */
#include "formats/wavpack/encoder.h"

#include "audio/integer_samples.h"
#include "audio/sample_types.h"
#include "core/files/companions.h"
#include "core/files/files.h"
#include "core/files/placement.h"
#include "formats/wavpack/riff_chunks.h"
#include "formats/wavpack/verify.h"

#include <algorithm>
#include <cstring>
#include <span>

// A bitrate alone loses data; with "c", the correction file holds what the main file lacks, so the
// pair counts as lossless.
static bool IsLossy(const XListElementValue &options)
{
    return options.Contains(L"b") && !options.Contains(L"c");
}

const EncoderDescription &clEncoder_WavPack::Describe() const
{
    static constexpr EncoderDescription description = {.Extension = L".wv", .IsLossless = true};
    return description;
}

bool clEncoder_WavPack::Get(std::wstring_view name, STModuleValue &value)
{
    return name == Property::IsLossless   ? !IsLossy(XListElementValue(value.Text1))
           : name == Property::HasRounded ? hasRounded_
                                          : clEncoder::Get(name, value);
}

bool clEncoder_WavPack::NeedsHighQuality(const XListElementValue &options) const
{
    return IsLossy(options);
}

XStr clEncoder_WavPack::ComponentVersion() const
{
    return L"WavPack " + XStr::FromUTF8(WavpackGetLibraryVersionString());
}

int64_t clEncoder_WavPack::EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                                            int64_t milliseconds)
{
    const int64_t bytesPerSecond = info.WFXEx.nAvgBytesPerSec;
    // The bitrate is in kbit/s, and 1 kbit/s is 125 bytes/s. It is capped at the uncompressed
    // rate: for 176400 bytes/s the cap is 1411, so "b" of 320 gives 40000 bytes for each second.
    if (IsLossy(options))
        return std::min<int64_t>(bytesPerSecond / 125, options.IntValue(L"b")) * 125 * milliseconds / 1000;
    const bool isHigh = options.Contains(L"h") || options.Contains(L"hh");
    const int64_t sizeOf474 = options.Contains(L"f") ? 319 : isHigh ? 303 : 311;
    // The ratio is the expected size out of 474 parts of PCM. One second at 176400 bytes/s in the
    // default mode gives 176400 * 311 / 474 = 115739 bytes.
    return bytesPerSecond * milliseconds / 1000 * sizeOf474 / 474;
}

// An old correction file is always listed, since it does not fit the new audio and is replaced or removed.
void clEncoder_WavPack::PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned)
{
    if (const XStr path = GetCorrectionPath(planned.Conversion.FinalDestination);
        options.Contains(L"c") || FileExists(path))
        planned.Files.Add(path);
}

bool clEncoder_WavPack::Begin(STQxEncoderFluid &conversion)
{
    NTag properties;
    properties.FromRaw(conversion.PropsData);
    isDSD_ = properties.GetValue(L"DSD Passthrough").Equals(L"yes", true);
    audioBytes_ = 0;
    hasRounded_ = false;
    if (source_.IsFloat()) {
        // The library takes floats of 32 bits, so wider ones are narrowed before Encode gets them.
        // Encode checks the source samples to find out whether this lost precision.
        XWaveFormat narrow = source_;
        narrow.SetBitsPerSample(32);
        if (!SetOutputFormat(narrow))
            return Fail(L"Error converting audio data.");
    }
    return OpenFiles(conversion) && Configure(conversion);
}

bool clEncoder_WavPack::OpenFiles(const STQxEncoderFluid &conversion)
{
    // Block sizes and flags left from an earlier file would make CompleteFirstBlocks patch the
    // wrong places.
    file_ = {};
    correction_ = {};
    if (!file_.File.Create(conversion.Destination))
        return Fail(L"Error unable to open File '" + conversion.Destination + L"' for writing.");
    const bool hasCorrection = options_.Contains(L"c");
    if (hasCorrection) {
        if (!options_.Contains(L"b"))
            return Fail(L"-c Correction file specified, but no bitrate supplied!");
        const XStr path = GetCorrectionPath(conversion.FinalDestination);
        // The correction file is written under a temporary name beside its final path. End passes
        // both names on in Companions.
        correctionFile_.Assign(CreateFileBeside(path));
        if (!correction_.File.Create(correctionFile_))
            return Fail(L"Error unable to open Correction File '" + path + L"' for writing.");
    }
    // WriteBlock gets these addresses back as its id, so file_ and correction_ must stay in place
    // while the context exists.
    context_.reset(WavpackOpenFileOutput(WriteBlock, &file_, hasCorrection ? &correction_ : nullptr));
    return context_ != nullptr;
}

static int ModeFlags(const XListElementValue &options)
{
    int flags = 0;
    // If several modes are given, the first match in this order wins: "f", then "h", then "hh".
    if (options.Contains(L"f"))
        flags = CONFIG_FAST_FLAG;
    else if (options.Contains(L"h"))
        flags = CONFIG_HIGH_FLAG;
    else if (options.Contains(L"hh"))
        flags = CONFIG_HIGH_FLAG | CONFIG_VERY_HIGH_FLAG;
    // CONFIG_BITRATE_KBPS makes the library read config.bitrate as kbit/s instead of bits per
    // sample.
    if (options.Contains(L"b"))
        flags |= CONFIG_HYBRID_FLAG | CONFIG_BITRATE_KBPS;
    if (options.Contains(L"c"))
        flags |= CONFIG_CREATE_WVC;
    return flags;
}

bool clEncoder_WavPack::Configure(const STQxEncoderFluid &conversion)
{
    // The number of frames is not known yet. CompleteFirstBlocks replaces this placeholder at the
    // end.
    constexpr int64_t unknownLength = -1;
    const uint16_t channels = output_->nChannels;
    WavpackConfig config = {};
    config.num_channels = channels;
    // Players use this mask, not the one in the Wave header that the file also stores.
    config.channel_mask = static_cast<int32_t>(SpeakersOf(output_));
    config.sample_rate = static_cast<int32_t>(output_->nSamplesPerSec);
    // The valid bits may be fewer than the stored ones: 20 valid bits in 24-bit samples give 20
    // here and 3 bytes below.
    config.bits_per_sample = output_.ValidBits();
    config.bytes_per_sample = output_->wBitsPerSample / 8;
    // 127 is the exponent for float samples whose full scale is 1.0; 0 stands for integers.
    config.float_norm_exp = output_.IsFloat() ? 127 : 0;
    config.flags = ModeFlags(options_);
    config.bitrate = static_cast<float>(options_.IntValue(L"b"));
    if (isDSD_) {
        // ExtractDSD relies on samples of exactly three bytes, two of them with DSD data.
        if (output_.IsFloat() || output_->wBitsPerSample != 24)
            return Fail(L"Invalid DSD audio format parameters");
        if (output_->nSamplesPerSec % 4)
            return Fail(L"Invalid DSD sample rate");
        config.qmode = QMODE_DSD_LSB_FIRST | QMODE_DSD_IN_BLOCKS;   // as in DSF files
        // Each embedded frame holds two DSD bytes per channel, and the library counts one byte as
        // one sample. 176400 frames/s thus become 352800, which is 2822400 bits/s per channel.
        config.sample_rate *= 2;
        config.bits_per_sample = 8;
        config.bytes_per_sample = 1;
    } else {
        // The flag announces the sum that FinishStream stores, so it is set only where md5_
        // exists.
        config.flags |= CONFIG_MD5_CHECKSUM;
        md5_.emplace();
    }
    // The header must reach the library before any samples do, or it would not be stored as a
    // header.
    if (!AddRiffHeader(conversion))
        return Fail(L"Error unable to write RIFF header, disk full?");
    if (!WavpackSetConfiguration64(context_.get(), &config, unknownLength, nullptr))
        return FailWith(L"Error unable to Set Wavpack Configuration.");
    return WavpackPackInit(context_.get()) || FailWith(L"Error unable to Init Wavpack.");
}

// The library decides by position what the bytes are: a RIFF header before the first samples, a
// trailer after them.
bool clEncoder_WavPack::AddWrapper(XMem &bytes)
{
    return WavpackAddWrapper(context_.get(), bytes.data(), static_cast<uint32_t>(bytes.size()));
}

// DSD audio gets no RIFF header, since WavPack's own decoder would restore a WAV file from it that contains
// noise.
bool clEncoder_WavPack::AddRiffHeader(const STQxEncoderFluid &conversion)
{
    // Both stay empty for DSD audio, which makes FinishStream skip the trailer and SetRiffSizes do
    // nothing.
    riffHeader_.clear();
    riffTrailer_.clear();
    if (isDSD_) {
        // The library's parameter is a pointer to non-const characters, so a string literal can't
        // be passed.
        char extension[] = "dsf";
        WavpackSetFileInformation(context_.get(), extension, WP_FORMAT_DSF);
        return true;
    }
    NTag tags;
    tags.FromRaw(conversion.TagData);
    riffHeader_ = MakeRiffHeader(tags, output_);
    riffTrailer_ = MakeRiffTrailer(tags);
    return AddWrapper(riffHeader_);
}

int clEncoder_WavPack::WriteBlock(void *id, void *bytes, int32_t count)
{
    Output &output = *static_cast<Output *>(id);
    const auto size = static_cast<uint32_t>(std::max(count, 0));
    // Sizes are noted until a block contains samples. If a block of 600 bytes without audio
    // precedes one of 9000 with audio, FirstBlocks becomes {600, 9000} and later blocks are not
    // added.
    if (!output.HasAudio && size >= sizeof(WavpackHeader)) {
        output.FirstBlocks.push_back(size);
        output.HasAudio = static_cast<const WavpackHeader *>(bytes)->block_samples != 0;
    }
    // The failure is kept, so a later successful write can't hide it from FinishStream.
    output.HasFailed = !output.File.Write(bytes, size) || output.HasFailed;
    return !output.HasFailed;
}

// Needs a live context_ for the library's text, which is why End calls FinishStream before it
// resets the context.
bool clEncoder_WavPack::FailWith(const XStr &message)
{
    Fail(message);
    return Fail(XStr::FromUTF8(WavpackGetErrorMessage(context_.get())));
}

bool clEncoder_WavPack::FailWriting()
{
    return FailWith(L"Error writing to file '" + file_.File.Path() + L"', disk full?");
}

static bool NeedDoublePrecision(std::span<const uint8_t> samples)
{
    // A sample needs double precision if it changes on the way to float and back: 0.5 does not,
    // 0.1 does. NaN counts too, since it is unequal to itself.
    for (size_t i = 0; i + sizeof(double) <= samples.size(); i += sizeof(double))
        if (const auto sample = LoadUnaligned<double>(&samples[i]); static_cast<float>(sample) != sample)
            return true;
    return false;
}

// Extracts the two DSD bytes of each 24-bit DoP sample, the earlier one first.
static void ExtractDSD(const uint8_t *embedded, size_t frames, size_t channels, int32_t *samples)
{
    // The samples are little-endian, so byte 1 is the earlier DSD byte and byte 0 the later one;
    // byte 2, the marker, is dropped. A stereo frame 22 11 05, 44 33 05 (hex) becomes the two
    // frames 11 33 and 22 44.
    for (; frames > 0; --frames, samples += 2 * channels) {
        for (size_t channel = 0; channel < channels; ++channel, embedded += 3) {
            samples[channel] = embedded[1];
            samples[channels + channel] = embedded[0];
        }
    }
}

bool clEncoder_WavPack::Encode(XAudioBlock &audio, STQxAudioBlock &block)
{
    // Set before the early return below, since the last block may come without audio.
    if (block.Last && options_.Contains(L"verify"))
        block.ActionText = L"WavPack Encoder: Verifying Written File...";
    if (!audio.Used)
        return true;
    uint32_t frames = audio.Frames();
    if (!frames)
        return Fail(L"Error no samples.");
    if (md5_)
        md5_->Add(audio.Data(), audio.Used);
    audioBytes_ += audio.Used;
    // This looks at the source block, because the converted audio is already narrowed. Lossy files
    // are left out, and one hit settles the answer for the whole file.
    if (!hasRounded_ && source_->wBitsPerSample > 32 && !IsLossy(options_))
        hasRounded_ = NeedDoublePrecision({block.Data, block.Length});
    const size_t count = size_t{frames} * output_->nChannels;
    samples_.resize(isDSD_ ? 2 * count : count);
    if (isDSD_) {
        ExtractDSD(audio.Data(), frames, output_->nChannels, samples_.data());
        frames *= 2;
    } else {
        UnpackSamples(audio.Data(), count, output_->wBitsPerSample, samples_.data());
    }
    return WavpackPackSamples(context_.get(), samples_.data(), frames) || FailWriting();
}

bool clEncoder_WavPack::End(STQxEncoderFluid &conversion)
{
    // After an earlier error the stream is not finished, but everything below is still closed.
    const bool isWritten = !conversion.Error && context_ && FinishStream();
    context_.reset();
    md5_.reset();
    bool isClosed = file_.File.Close();
    // Close comes first in the expression, so that the correction file is closed even if closing
    // the main file failed.
    isClosed = correction_.File.Close() && isClosed;
    // After an earlier error this returns true, as End itself did not fail. If finishing failed,
    // it returns false.
    if (!isWritten)
        return conversion.Error;
    if (!isClosed)
        return Fail(L"Error writing to file '" + file_.File.Path() + L"', disk full?");
    // Verification opens the files by path, so it has to wait until they are closed.
    if (options_.Contains(L"verify")) {
        if (!TestWavPackFile(file_.File.Path(), correctionFile_))
            return Fail(L"Error audio file failed verification '" + file_.File.Path() + L"'.");
        StdReportInfo(PassedVerificationMessage, report_);
    }
    // Without a new correction file, this removes an old one, which does not fit the new audio.
    conversion.Companions.push_back({correctionFile_, GetCorrectionPath(conversion.FinalDestination)});
    correctionFile_.Keep();
    return true;
}

bool clEncoder_WavPack::FinishStream()
{
    // The order matters. The first flush writes the remaining samples, then the MD5 sum and the
    // trailer are added, and the second flush writes the blocks that hold them. Without audio the
    // trailer is left out, since the library would take it for a header.
    const bool isFinished = WavpackFlushSamples(context_.get()) &&
                            (!md5_ || WavpackStoreMD5Sum(context_.get(), md5_->Finish().data())) &&
                            (riffTrailer_.empty() || !audioBytes_ || AddWrapper(riffTrailer_)) &&
                            WavpackFlushSamples(context_.get());
    return (isFinished && !file_.HasFailed && !correction_.HasFailed && CompleteFirstBlocks(file_) &&
            (!correction_.File.IsOpen() || CompleteFirstBlocks(correction_))) ||
           FailWriting();
}

// Writes the length, which is known only now, to the first blocks and to the RIFF header that they contain.
bool clEncoder_WavPack::CompleteFirstBlocks(Output &output)
{
    // Only changes size fields in place, so the header keeps the length that it has in the stored
    // blocks.
    SetRiffSizes(riffHeader_, audioBytes_, riffTrailer_.size());
    int64_t offset = 0;
    size_t copied = 0;
    for (const uint32_t blockSize : output.FirstBlocks) {
        XMem block(blockSize);
        if (!output.File.ReadAt(offset, block.data(), block.size()))
            return false;
        uint32_t size = 0;
        // The header may be spread over several blocks, and copied tells how much the earlier ones
        // took. If 70 bytes were split into 44 and 26, the second part would be copied from
        // position 44.
        void *const part = WavpackGetWrapperLocation(block.data(), &size);
        if (part && copied + size <= riffHeader_.size())
            std::memcpy(part, &riffHeader_[copied], size);
        copied += size;
        // Enters the number of frames packed so far and renews the block's checksum, so it must
        // follow the change to the header bytes.
        WavpackUpdateNumSamples(context_.get(), block.data());
        if (!output.File.WriteAt(offset, block.data(), block.size()))
            return false;
        offset += blockSize;
    }
    return true;
}
