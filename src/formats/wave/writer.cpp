/*
 * Writes uncompressed samples or MP3 audio into a Wave file, together with the chunks carried over
 * from the source. Begin chooses the format record, arranges the chunks around it and starts the
 * file through the base class. Encode passes on the blocks and counts their frames, and End fills
 * in the count and adds the chunks that belong after the audio. Whether mp3_ is created tells
 * these steps which kind of audio they handle.
 */
#include "formats/wave/writer.h"

#include "engine/bases/module_option.h"
#include "formats/wave/carried_chunks.h"
#include "formats/wave/mp3_record.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace
{

XListElementValue MP3Options(const XListElementValue &options)
{
    XListElementValue mp3(ShowQuotes(options.Value(L"wavemp3")) + L" -cbr_only");
    if (!mp3.Contains(L"b") && !mp3.Contains(L"V"))
        mp3.AddInt(L"b", 160);   // the default, since the format record must state a bit rate
    return mp3;
}

bool IsMode(const XListElementValue &options, const wchar_t *mode)
{
    return options.Value(L"compression").Equals(mode, true);
}

// Reads the format record in the option "acm", which consists of hexadecimal digits.
bool ReadRecord(const XListElementValue &options, XWaveFormat &format)
{
    const XStr digits = options.Value(L"acm");
    XMem bytes;
    for (int64_t i = 1; digits.Length() % 2 == 0 && i < digits.Length(); i += 2)
        bytes.push_back(static_cast<uint8_t>(digits.SubStr(i, i + 1).HexToUInt64()));
    // The two bytes from 16 on count the extra bytes, low byte first: 12 and 0 require 30 bytes in
    // all. An odd number of digits leaves no bytes and fails here too.
    if (bytes.size() < 18 || bytes.size() < 18u + bytes[16] + 256u * bytes[17])
        return false;
    format.SetSized(bytes.data(), bytes.size());
    return true;
}

// Returns whether the source has an extensible record that the output can keep. Formats that became
// extensible only to state their valid bits have a mask of their own. For these, bytes without valid bits are
// left out, since some programs misread them.
bool HasOwnRecord(const XWaveFormat &source)
{
    constexpr uint32_t noSpeakerPositions = 0x80000000;
    return source.IsExtensible() && source->dwChannelMask != noSpeakerPositions;
}

bool IsUncompressed(const XWaveFormat &format)
{
    return format.GetFormatTag() == FormatTag::PCM || format.IsFloat();
}

XMem RecordBytes(XWaveFormat format)
{
    if (ChosenOption(L"CodecOptions\\WaveEncNoExtensible") == 1)
        format.MakePlain();
    XMem bytes = format.ToBytes();
    if (format->wFormatTag == FormatTag::PCM)
        bytes.resize(16);   // without the count of extra bytes
    return bytes;
}

}   // namespace

bool clWaveWriter::Get(std::wstring_view name, STModuleValue &value)
{
    const XListElementValue options(value.Text1);
    if (name == Property::EncodedChannels && IsMode(options, L"WAVEMP3")) {
        // A separate encoder answers, so no conversion has to be in progress. It gets the options
        // of the MP3 encoder in place of those for the Wave file.
        clQxEncoder mp3;
        value.Text1 = MP3Options(options).ToCommandLine();
        return LoadEncoder(L"mp3 (Lame)", mp3, report_) && mp3.Get(name, value);
    }
    if ((name == Property::HasClipped || name == Property::ChangesLevel) && mp3_.IsCreated())
        return mp3_.Get(name, value);
    if (name != Property::NoMultiCPU && name != Property::IsLossless)
        return clChunkEncoder::Get(name, value);
    // Both are false for MP3 audio, and for a stored format record, which may have fewer bits. Writing
    // uncompressed samples is limited by the disk, so parallel conversions would not be faster.
    return !IsMode(options, L"ACM") && !IsMode(options, L"WAVEMP3");
}

bool clWaveWriter::Begin(STQxEncoderFluid &conversion)
{
    XFile file;
    // An encoder left from an earlier conversion would make Encode and End treat plain samples as
    // MP3 audio.
    mp3_.Destroy();
    if (!file.Create(conversion.Destination))
        return Fail(L"Error unable to open File '" + conversion.Destination + L"' for writing.",
                    "BeginConversion");
    // The record has to be chosen first, because ArrangeChunks stores it in the format chunk and
    // compares its sample rate with that of the source.
    if (!ChooseRecord(conversion))
        return false;
    NTag tags;
    tags.FromRaw(conversion.TagData);
    ArrangeChunks(tags);
    frames_ = 0;
    return BeginFile(std::move(file));
}

bool clWaveWriter::ChooseRecord(const STQxEncoderFluid &conversion)
{
    if (IsMode(options_, L"WAVEMP3"))
        return BeginMP3(conversion);
    if (!IsMode(options_, L"ACM"))
        record_ = ChooseFormat(options_, HasOwnRecord(source_) ? source_ : source_.WithoutEmptyBytes());
    else if (!ReadRecord(options_, record_))
        return Fail(L"Error ACM command settings not specified.", "BeginConversion");
    // The speaker mask of the source no longer fits after a change of the channel count, and one
    // or two channels need none.
    if (record_->nChannels != source_->nChannels && record_->nChannels <= 2)
        record_.MakePlain();
    return (IsUncompressed(record_) && SetOutputFormat(record_)) ||
           Fail(XStr::Printf(L"Wave Encoder: Error Converting from '%s' to '%s'", source_.ToText(),
                             record_.ToText()),
                "BeginConversion");
}

// With the destination "[memory]", the MP3 encoder returns its output in the blocks that it is given.
bool clWaveWriter::BeginMP3(const STQxEncoderFluid &conversion)
{
    XListElementValue options = MP3Options(options_);
    // Without this option, LAME may choose another sample rate than the format record states.
    constexpr uint32_t rates[] = {8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000};
    if (!options.IntValue(L"freq")) {
        // Takes the nearest rate that is not lower, which relies on the ascending order of the
        // table: 37800 becomes 44100, while 96000 is above them all and becomes 48000.
        const auto *const rate = std::ranges::lower_bound(rates, uint32_t{source_->nSamplesPerSec});
        options.AddInt(L"freq", rate == std::end(rates) ? 48000 : *rate);
    }
    mp3Fluid_ = conversion;
    mp3Fluid_.Destination = L"[memory]";
    mp3Fluid_.Args = options.ToCommandLine();
    if (!LoadEncoder(L"mp3 (Lame)", mp3_, report_))
        return Fail(L"Error loading mp3 encoder.", "BeginConversion");
    if (!mp3_.BeginConversion(mp3Fluid_))
        return false;
    // The size of 1000 ms is the number of bytes per second.
    record_ = MakeMP3Record(*mp3Fluid_.Info, EstimateFileSize(options_, *conversion.Info, 1000));
    return true;
}

void clWaveWriter::ArrangeChunks(const NTag &tags)
{
    std::vector<Chunk> &chunks = chunks_.Chunks;
    chunks.clear();
    chunksAfterAudio_.clear();
    bool isAfterAudio = false;
    for (int number = 1;; ++number) {
        // Reads back what AddCarriedChunks of the reader has stored: 4 bytes of id, then the
        // contents. The first missing number ends the list.
        const STInternalTag *element = tags.Find(CarriedChunk + XStr::FromInt64(number));
        if (!element || element->Data.size() < 4)
            break;
        const std::string id(element->Data.begin(), element->Data.begin() + 4);
        Chunk chunk = chunks_.Make(id, XMem(element->Data.begin() + 4, element->Data.end()));
        // These chunks refer to positions or lengths in frames, which a new sample rate would make
        // wrong, so they are dropped in that case.
        const bool countsFrames = id == "cue " || id == "plst" || id == "smpl";
        // The entry for the audio is not added itself, but sends those after it to the second
        // list. A carried format chunk merely keeps its place until its contents are set below.
        if (id == "data")
            isAfterAudio = true;
        else if (countsFrames && record_->nSamplesPerSec != source_->nSamplesPerSec)
            continue;
        else if (id == "fmt " ? !isAfterAudio && !chunks_.Find("fmt ") : IsCarried(chunks_, chunk))
            (isAfterAudio ? chunksAfterAudio_ : chunks).push_back(std::move(chunk));
    }
    if (!chunks_.Find("fmt "))
        chunks.push_back(chunks_.Make("fmt ", {}));
    chunks[chunks_.IndexOf("fmt ")] = chunks_.Make("fmt ", RecordBytes(record_));
    AddFiller(chunks);
    if (!IsUncompressed(record_))
        chunks.push_back(chunks_.Make("fact", XMem(4)));
}

bool clWaveWriter::Encode(XAudioBlock &audio, STQxAudioBlock &block)
{
    frames_ += audio.Frames();
    if (!mp3_.IsCreated())
        return WriteAudio(audio.Data(), audio.Used);
    // Works on a copy, since the encoder puts its own output into Data and Length. The caller's
    // block keeps its values.
    STQxAudioBlock packets = block;
    packets.Data = audio.Data();
    packets.Length = audio.Used;
    return mp3_.EncodeBlock(packets) && WriteAudio(packets.Data, packets.Length);
}

bool clWaveWriter::End(STQxEncoderFluid &)
{
    bool ignored = false;
    const bool encoded = !mp3_.IsCreated() || mp3_.EndConversion(mp3Fluid_, ignored);
    if (!IsOpen())
        return false;
    if (const int64_t fact = chunks_.IndexOf("fact"); fact >= 0) {
        const int64_t rate = std::max<int64_t>(output_->nSamplesPerSec, 1);
        // Converts the count to the rate of the record: 960000 frames at 96000 Hz become 480000 at
        // 48000 Hz.
        const auto frames = static_cast<uint32_t>(frames_ * record_->nSamplesPerSec / rate);
        std::memcpy(chunks_.Chunks[fact].Data.data(), &frames, sizeof frames);
    }
    // FinishFile stands first, so that it is called even if the encoder has failed.
    return FinishFile(std::move(chunksAfterAudio_)) && encoded;
}

int64_t clWaveWriter::EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                                       int64_t milliseconds)
{
    if (IsMode(options, L"WAVEMP3")) {
        STQxAudioInfo source = info;
        STModuleValue value;
        value.InValue = milliseconds;
        value.Text1 = MP3Options(options).ToCommandLine();
        value.Data = &source;
        clQxEncoder mp3;
        return LoadEncoder(L"mp3 (Lame)", mp3, report_) && mp3.Get(Property::GetEstimatedFileSize, value)
                   ? value.OutValue
                   : 0;
    }
    XWaveFormat output;
    if (!IsMode(options, L"ACM"))
        output = ChooseFormat(options, info);
    else if (!ReadRecord(options, output))
        return 0;
    // For example, 176400 bytes per second for 2500 ms give 441000. Headers and other chunks are
    // not counted.
    return output->nAvgBytesPerSec * milliseconds / 1000;
}

uint16_t clWaveWriter::EncodedChannels(const XListElementValue &options, uint16_t channels) const
{
    XWaveFormat record;
    if (IsMode(options, L"ACM"))
        return ReadRecord(options, record) ? record->nChannels : channels;
    // Only the channel count of the result is used, so common values fill in for the sample rate
    // and the bits. Get answers for MP3 audio itself and doesn't come here.
    return ChooseFormat(options, XWaveFormat(channels, 44100, 16))->nChannels;
}

bool clWaveWriter::NeedsHighQuality(const XListElementValue &options) const
{
    // The option alone decides: floats and 24 or 32 bits need high quality, 16 bits do not.
    const XStr bits = options.Value(L"bits").Lower();
    return bits == L"float" || bits == L"64float" || bits.ToInt64() == 24 || bits.ToInt64() == 32;
}
