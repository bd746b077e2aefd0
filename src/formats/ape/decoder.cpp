/*
 * Decodes Monkey's Audio by handing the input to an ApeReader and passing on its samples in
 * blocks. ReadHeader creates the reader and takes the stream's format and length from it, so it
 * has to succeed before the other steps, which use the reader without a check. Decode either fails
 * on a damaged frame or collects the message and goes on, depending on the user's option.
 * CloseStream reports the collected messages and destroys the reader.
 */
#include "formats/ape/decoder.h"

#include "core/text/text_tools.h"
#include "engine/bases/trailing_audio.h"
#include "engine/chunk_contents.h"

#include <algorithm>

const DecoderDescription &clDecoder_APE::Describe() const
{
    static constexpr FileType decodes[] = {{L".ape", L"Monkeys Audio"}};
    static constexpr const wchar_t *streams[] = {L"audio/ape",
                                                 L"application/ape",
                                                 L"audio/x-ape",
                                                 L"application/x-ape",
                                                 L"audio/monkeysaudio",
                                                 L"application/monkeysaudio",
                                                 L"audio/x-monkeysaudio",
                                                 L"application/x-monkeysaudio",
                                                 L"audio/monkeys-audio",
                                                 L"application/monkeys-audio",
                                                 L"audio/x-monkeys-audio",
                                                 L"application/x-monkeys-audio"};
    static constexpr ModuleOption options[] = {
        {L"Corrupt APE File",
         L"CodecOptions\\ApeIgnoreErrors",
         {L"Stop Decoding on Error", L"Continue Decoding (show error as information)"}},
    };
    static constexpr DecoderDescription description = {
        .Description = L"Monkeys Audio Decoder",
        .Decodes = decodes,
        .StreamingDecodes = streams,
        .PropertyElements =
            L"Audio Quality\rEncoder\rEncoder Settings\rSample Count\rGapless\rID Tag\rContains",
        .DefaultPropertyElements = L"Audio Quality\rEncoder\rEncoder Settings\rContains",
        .IDTagOptions = {},
        .Options = options,
    };
    return description;
}

bool clDecoder_APE::ReadHeader()
{
    if (!input_.FetchWhole())
        return false;
    ignoreErrors_ = ChosenOption(L"CodecOptions\\ApeIgnoreErrors") != 0;
    // The reader fetches bytes by position through this callback, which captures this object and
    // therefore depends on input_ staying open.
    ape_.emplace([this](int64_t at, void *out, size_t bytes) { return input_.ReadAt(at, out, bytes); },
                 input_.GetSize());
    const ApeFormat &format = ape_->Format();
    stream_.Format = XWaveFormat(static_cast<uint16_t>(format.Channels), format.SampleRate,
                                 static_cast<uint16_t>(format.BitsPerSample));
    // This is the rate of the decoded audio, not of the compressed file: 44100 Hz in 16-bit stereo
    // gives 176400 * 8 = 1411200.
    stream_.BitRate = static_cast<int32_t>(stream_.Format->nAvgBytesPerSec * 8);
    stream_.Frames = ape_->TotalBlocks();
    return true;
}

// The original encoder stores the parts of the Wave file around its samples.
XStrList clDecoder_APE::ListFurtherContents() const
try {
    const auto [before, after] = ape_->ReadPartsOfSource();
    return ListContentsAround(AsText(before), AsText(after));
} catch (const std::runtime_error &) {
    return {};   // the file is cut off
}

void clDecoder_APE::FillProperties(NTag &properties)
{
    properties.Add(L"Audio Quality", L"Perfect (Lossless)");
    // Version 3990 becomes 3.99.
    properties.Add(L"Encoder", L"Monkey's Audio v" + XStr::FromDouble(ape_->Version() / 1000.0, 2));
    properties.Add(L"Encoder Settings", ape_->Format().LevelName() + XStr(L" Compression"));
    AddCommonProperties(properties, true);
}

// Searches from the last frame on, since old versions do not state its end. Including the version in the
// signature avoids matches within the audio.
bool clDecoder_APE::PrepareToDecode()
{
    // The version follows with its low byte first: 3990 is 0x0F96 and gives 0x96, 0x0F. The array
    // has no terminating null, so its size is passed along.
    const char signature[] = {
        'M', 'A', 'C', ' ', static_cast<char>(ape_->Version()), static_cast<char>(ape_->Version() >> 8)};
    WarnIfConcatenated(input_, ape_->LastFrameStart(), {signature, sizeof signature}, report_);
    return true;
}

bool clDecoder_APE::Decode(STQxAudioBlock &block)
{
    constexpr int64_t maxFrames = 32768;
    samples_.resize(maxFrames * stream_.Format->nBlockAlign);
    // Damaged frames are skipped, so fewer samples may be returned than the file has.
    while (ape_->Position() < EndFrame()) {
        try {
            // Stops at EndFrame, which can cut the last block short.
            const int64_t wanted = std::min(maxFrames, EndFrame() - ape_->Position());
            // Read counts in blocks of one sample per channel, while the length is in bytes.
            block.Length = ape_->Read(samples_.data(), wanted) * stream_.Format->nBlockAlign;
            // Points into the member buffer, which the next call overwrites.
            block.Data = samples_.data();
            break;
        } catch (const std::runtime_error &error) {
            const XStr message = XStr::FromUTF8(error.what());
            // The exact error is reported first, then the general one with the advice on how to
            // continue.
            if (!ignoreErrors_) {
                Fail(message, "DecodeBlock");
                return Fail(L"Error cannot decode data, audio file corrupt?" + AdviseToContinue(L"APE"),
                            "DecodeBlock");
            }
            // The loop now tries again from the reader's new position. It relies on Read having
            // moved past the damaged frame before it threw; otherwise it would not end.
            notices_.Add(message);
        }
    }
    // Also holds when the remaining frames were all damaged and the loop ended without filling the
    // block.
    block.Last = ape_->Position() >= EndFrame();
    return true;
}

bool clDecoder_APE::Seek(int64_t frame)
{
    ape_->Seek(frame);
    return true;
}

void clDecoder_APE::CloseStream()
{
    notices_.Report(report_, L"errors");
    ape_.reset();
}
