/*
 * Plays Opus files through OpusReader and a resampler, which turns its 48 kHz samples into the
 * output rate chosen in ReadHeader. Lengths and positions of the reader count frames at 48 kHz,
 * while stream_.Frames and the argument of Seek use the output rate. Decode counts frames on both
 * sides of the resampler to give the audio its exact length. PrepareToDecode must run before
 * Decode, and each seek restarts the resampler together with its counters.
 */
#include "formats/opus/decoder.h"

#include "audio/audio_texts.h"
#include "formats/ogg/comments.h"

#include <algorithm>
#include <numeric>

const DecoderDescription &clDecoder_Opus::Describe() const
{
    static constexpr FileType decodes[] = {{L".opus", L"Opus"}};
    static constexpr const wchar_t *streams[] = {L"audio/opus", L"audio/x-opus"};
    // The order of the values matters: a choice other than the first means floating point in
    // ChooseSampleType and 48 kHz in ChooseRate.
    static constexpr ModuleOption options[] = {
        {L"Output", L"CodecOptions\\OpusDecodeTo", {L"16 bit", L"32 bit IEEE Float"}},
        {L"Sample Rate", L"CodecOptions\\OpusDecode48K", {L"Original sample rate", L"48000Hz"}},
    };
    static constexpr DecoderDescription description = {
        .Description = L"Opus Decoder",
        .Decodes = decodes,
        .StreamingDecodes = streams,
        .PropertyElements = L"",
        .DefaultPropertyElements = L"",
        .IDTagOptions = {},
        .Options = options,
        .HasChapterComments = true,
    };
    return description;
}

clLossyDecoder::SampleType clDecoder_Opus::ChooseSampleType() const
{
    if (IgnoresSettings())
        return Int16;
    return WantsFloat() || ChosenOption(L"CodecOptions\\OpusDecodeTo") ? Float32 : Int16;
}

// Some speech programs state a low rate although the audio has the full band. It would lose its treble.
uint32_t clDecoder_Opus::ChooseRate()
{
    constexpr uint32_t minRate = 8000, maxRate = 384000;
    const uint32_t original = opus_.Head().input_sample_rate;
    const bool wants48k =
        !IgnoresSettings() && (isScanningGain_ || ChosenOption(L"CodecOptions\\OpusDecode48K"));
    // FitsInto comes last because it may have to seek and read packets at many places in the file.
    // A header that states 0, for an unknown rate, is caught by the minimum and gives 48 kHz.
    return wants48k || original < minRate || original > maxRate || !opus_.FitsInto(original)
               ? OpusReader::Rate
               : original;
}

bool clDecoder_Opus::ReadHeader()
{
    if (const int error = opus_.Open(MakeInput())) {
        StdReportInfo(XStr::Printf(L"opusfile failed with code %i, trying alternate decoder", error), report_,
                      "Open");
        return HandOverToFFmpeg() || Fail(L"Unsupported file format.", "Open");
    }
    // The format must be set first, since the length below is converted to its rate. For example,
    // 100 frames at 44100 Hz become 109 at 48 kHz, and 109 * 44100 / 48000 gives 100 again.
    SetFormat(opus_.Channels(), ChooseRate(), ChooseSampleType());
    // Encoders round the length up to a whole frame at 48 kHz. Rounding down here restores the source's
    // length.
    stream_.Frames =
        opus_.Frames() < 0 ? -1 : opus_.Frames() * stream_.Format->nSamplesPerSec / OpusReader::Rate;
    stream_.BitRate = opus_.BitRate();
    FindFurtherContents(opus_);
    return true;
}

void clDecoder_Opus::ReadTags(NTag &tags, XStr &kinds)
{
    FillTags(CopyComments(opus_.Tags()), OpusComments, tags, kinds);
}

void clDecoder_Opus::FillProperties(NTag &properties)
{
    // This is the count at 48 kHz, not that of the resampled output.
    if (opus_.Frames() >= 0)
        properties.Add(L"Sample Count", FormatCount(opus_.Frames()));
    if (const OpusTags *const tags = opus_.Tags(); tags && tags->vendor)
        properties.Add(L"Encoder", XStr::FromUTF8(tags->vendor));
    if (!tagKinds_.IsEmpty())
        properties.Add(L"ID Tag", tagKinds_);
    properties.Add(L"Gapless", L"Yes");
    if (opus_.Channels() != 3)
        properties.Add(L"Channel Mapping",
                       FormatSpeakers(XWaveFormat(stream_.Format->nChannels, OpusReader::Rate, 16)));
    AddCommonProperties(properties, true);
}

void clDecoder_Opus::FillAudioInfo(STQxAudioInfo &info)
{
    clOggDecoder::FillAudioInfo(info);
    constexpr int64_t perMillisecond = OpusReader::Rate / 1000;
    // Half a divisor is added to round to the nearest millisecond: 1000 frames give (1000 + 24) /
    // 48 = 21. It uses the reader's own length, which is not yet rounded to the output rate. An
    // unknown length becomes 0.
    info.Lengthmsec = (std::max<int64_t>(opus_.Frames(), 0) + perMillisecond / 2) / perMillisecond;
}

bool clDecoder_Opus::PrepareToDecode()
{
    // Integer samples can't hold peaks above full scale, so the reader limits them softly.
    // Floating-point output keeps them.
    opus_.ClipsSoftly = !stream_.Format.IsFloat();
    BeginAudio(opus_, OpusReader::Rate);
    return BeginResampling();
}

bool clDecoder_Opus::BeginResampling()
{
    audioFormat_.SetPCM(stream_.Format->nChannels, OpusReader::Rate, 32);
    audioFormat_.SetFormatTag(FormatTag::Float);
    // All counts are relative to the place where the resampler starts, so they must restart with
    // it.
    skip_ = framesIn_ = framesOut_ = 0;
    return resampler_.Begin(audioFormat_, stream_.Format->nSamplesPerSec,
                            IgnoresSettings() ? XStr(L"-srcmethod=\"kaiser\"") : FormatConverterOptions());
}

bool clDecoder_Opus::Decode(STQxAudioBlock &block)
{
    const size_t channels = stream_.Format->nChannels;
    // A block can end up empty, when all of its frames are skipped after a seek or the resampler
    // holds them back. The loop continues until there is something to deliver or the audio ends.
    do {
        if (!ReadAudio(samples_, block.Last))
            return false;
        const XAudioBlock audio(samples_.data(), static_cast<uint32_t>(samples_.size() * sizeof(float)),
                                audioFormat_, true);
        if (!resampler_.Process(audio, block.Last))
            return Fail(L"Error converting audio data.", "DecodeBlock");
        XAudioBlock &output = resampler_.OutputBlock();
        framesIn_ += audio.Frames();
        // The length due so far, less what came out already. If 48000 frames went in for 44100 Hz
        // and 43900 came out, 200 remain, and a last output of 260 frames is cut to that. Earlier
        // blocks are passed on whole, because the resampler's delay evens out only at the end.
        const int64_t remaining = framesIn_ * stream_.Format->nSamplesPerSec / OpusReader::Rate - framesOut_;
        const int64_t frames =
            block.Last ? std::clamp<int64_t>(remaining, 0, output.Frames()) : output.Frames();
        const int64_t skipped = std::min(skip_, frames);
        // Skipped frames count as output too, since framesIn_ includes the audio that they came
        // from.
        framesOut_ += frames;
        skip_ -= skipped;
        Deliver(reinterpret_cast<float *>(output.Data()) + skipped * channels, (frames - skipped) * channels,
                block);
    } while (block.Length == 0 && !block.Last);
    return true;
}

bool clDecoder_Opus::AcceptError(int64_t error)
{
    // These errors concern damaged data, and reading can go on after them. The others end
    // decoding, also a change of channels, since the output format and the resampler are set up
    // for one number.
    if (error == OP_HOLE || error == OP_EBADPACKET || error == OP_EBADLINK)
        return AcceptDamage(L"Error opus audio stream is corrupted.", "DecodeBlock");
    return Fail(error == OpusReader::FormatChanged ? L"Audio format changed in mid-file."
                : error == OP_EREAD                ? L"Error reading file."
                                                   : L"Unknown decoding error.",
                "DecodeBlock");
}

// The resampler restarts at a position that is a whole number of frames at both sample rates, and one second
// early, so that its filter is filled when the wanted frame comes.
bool clDecoder_Opus::Seek(int64_t frame)
{
    if (stream_.Frames >= 0)
        frame = std::min(frame, stream_.Frames);
    const int64_t rate = stream_.Format->nSamplesPerSec;
    const int64_t commonRate = std::gcd(rate, OpusReader::Rate);   // coinciding frames per second
    const int64_t leadIn = rate == OpusReader::Rate ? 0 : rate;
    // Counted in steps common to both rates. For 44100 Hz the common rate is 300, so a step is 147
    // output frames or 160 at 48 kHz. Frame 100000 less the lead-in is 55900, which gives step
    // 380: the reader seeks to 60800, and 100000 - 55860 = 44140 frames are skipped. Without
    // resampling, the start is the frame itself and nothing is skipped.
    const int64_t start = std::max<int64_t>(frame - leadIn, 0) / (rate / commonRate);
    if (!BeginResampling() || !opus_.Seek(start * (OpusReader::Rate / commonRate)))
        return false;
    // Set only now, because BeginResampling clears it.
    skip_ = frame - start * (rate / commonRate);
    return true;
}

void clDecoder_Opus::CloseStream()
{
    opus_.Close();
}
