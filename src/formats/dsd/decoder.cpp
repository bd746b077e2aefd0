/*
 * Decodes DSF and DSDIFF files either to PCM or to DoP, which carries the DSD bits unchanged in
 * 24-bit samples. ReadHeader reads the layout and settles isDoP_ and the output format, on which
 * the later steps depend. Decode then reads from position_, counted in bytes of one channel, and
 * sends the bytes through pcm_ or through Embed. Seek moves position_ and, for PCM, sets skip_,
 * the number of output frames that Decode must still drop.
 */
#include "formats/dsd/decoder.h"

#include "core/text/number_format.h"
#include "engine/bases/trailing_audio.h"
#include "formats/dsd/tags.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <numeric>

const DecoderDescription &clDecoder_DSD::Describe() const
{
    static constexpr FileType decodes[] = {{L".dff", L"DSDIFF (DFF)"}, {L".dsf", L"DSD (DSF)"}};
    static constexpr const wchar_t *streams[] = {L"audio/x-dff"};
    // ChooseFormat uses the number of a choice as an index, so the choices for the rate and the
    // type must keep the order of its arrays.
    static constexpr ModuleOption options[] = {
        {L"DSD Processing", L"CodecOptions\\DSDProcessing", {L"Decode to PCM", L"Embed as DoP"}},
        {L"Decoding Down Sampling",
         L"CodecOptions\\DSDDownSample1",
         {L"96 kHz (recommended)", L"44.1 kHz", L"48 kHz", L"88.2 kHz",
          L"176 kHz (contains ultra-sonic noise)", L"192 kHz (contains ultra-sonic noise)",
          L"352 kHz (contains ultra-sonic noise)"}},
        {L"Decode to",
         L"CodecOptions\\DSDDecodeTo",
         {L"24 bit", L"16 bit", L"32 bit", L"32 bit float", L"64 bit float"}},
    };
    static constexpr DecoderDescription description = {
        .Description = L"DSD Decoder",
        .Decodes = decodes,
        .StreamingDecodes = streams,
        .PropertyElements =
            L"Audio Quality\rEncoder\rEncoder Settings\rSample Count\rGapless\rID Tag\rContains"
            L"\rDSD Type\rRiff Chunks",
        .DefaultPropertyElements = L"Audio Quality\rEncoder\rEncoder Settings\rContains",
        .IDTagOptions = {},
        .Options = options,
    };
    return description;
}

bool clDecoder_DSD::Get(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::CanWriteIDTags)
        return clDecoder::Get(name, value);
    // Text1 holds the path here. Tags can be written to DSF files, but not to DSDIFF.
    value.Number = value.Text1.EndsWith(L".dsf", true);
    return true;
}

bool clDecoder_DSD::Set(std::wstring_view name, STModuleValue &value)
{
    dop_.Set(name);
    if (name == Property::OutputRate)
        outputRate_ = value.Number;
    return clDecoder::Set(name, value);
}

XWaveFormat clDecoder_DSD::ChooseFormat() const
{
    static constexpr uint32_t rates[] = {96000, 44100, 48000, 88200, 176400, 192000, 352800};
    static constexpr uint16_t bits[] = {24, 16, 32, 32, 64};
    // A stored number outside the list counts as 0, which means 96 kHz and 24 bits.
    const auto choose = [this](const wchar_t *setting, size_t choices) {
        const uint32_t chosen = ignoreSettings_ ? 0 : ChosenOption(setting);
        return chosen < choices ? chosen : 0;
    };
    const uint32_t rate = rates[choose(L"CodecOptions\\DSDDownSample1", std::size(rates))];
    const uint32_t type = choose(L"CodecOptions\\DSDDecodeTo", std::size(bits));
    XWaveFormat format(static_cast<uint16_t>(layout_.Channels), outputRate_ ? outputRate_ : rate, bits[type]);
    if (type >= 3)
        format.SetFormatTag(FormatTag::Float);
    return format;
}

bool clDecoder_DSD::ReadHeader()
{
    if (!input_.FetchWhole())
        return false;
    layout_ = ReadDSDLayout(input_);
    if (layout_.IsTruncated)
        WarnTruncated();
    position_ = skip_ = 0;
    isDoP_ = dop_.IsChosen(L"CodecOptions\\DSDProcessing", ignoreSettings_);
    if (isDoP_) {
        // A DoP sample holds 16 DSD samples of its channel: 2822400 / 16 = 176400, and twice that
        // for 5644800. A frame thus takes two bytes of each channel.
        const uint32_t rate = std::max(layout_.SampleRate / 2822400, 1u) * 176400;
        stream_.Format = XWaveFormat(static_cast<uint16_t>(layout_.Channels), rate, 24);
        stream_.Frames = reader_.Bytes() / 2;
    } else {
        stream_.Format = ChooseFormat();
        const int64_t rate = stream_.Format->nSamplesPerSec;
        // Whole seconds and the rest are converted apart, which keeps the products small. At
        // 2822400 Hz, 4233600 samples are one second and 1411200 samples, which gives 96000 +
        // 48000 frames at 96 kHz.
        const int64_t seconds = layout_.Samples / layout_.SampleRate;
        const int64_t rest = layout_.Samples % layout_.SampleRate;
        stream_.Frames = seconds * rate + rest * rate / layout_.SampleRate;
    }
    stream_.BitRate = static_cast<int32_t>(stream_.Format->nAvgBytesPerSec * 8);
    return true;
}

void clDecoder_DSD::ReadTags(NTag &tags, XStr &kinds)
{
    if (layout_.TagStart) {
        TagID3v2 id3v2(input_, *layout_.TagStart);
        id3Overrides_.Apply(id3v2);
        AddTag(id3v2, tags, kinds);
    }
    NTag texts;
    for (const auto &[field, text] : {std::pair(L"Title", layout_.Title), {L"Artist", layout_.Artist}})
        if (const XStr value = DecodeTagText(text); !value.IsEmpty())
            texts.Add(field, value);
    tags.MergeMoveFrom(texts, false);
}

void clDecoder_DSD::FillProperties(NTag &properties)
{
    XStrList chunks;
    for (const auto &[name, size] : layout_.Chunks)
        chunks.Add(L"'" + name + L"' " + FormatFileSize(size, false, ignoreSettings_ ? 1 : 0));
    properties.Add(L"Audio Quality", L"Perfect (Lossless)");
    AddCommonProperties(properties, true);
    // A rate of 2822400 gives "DSD64   2.8224 MHz".
    properties.Add(L"DSD Type", XStr::Printf(L"DSD%u   %.4f MHz", layout_.SampleRate / 44100,
                                             layout_.SampleRate / 1000000.0));
    properties.Add(L"DSD Passthrough", isDoP_ ? L"Yes" : L"No");
    properties.Add(L"Riff Chunks", chunks.Join(L"   "));
}

XStrList clDecoder_DSD::ListFurtherContents() const
{
    const bool hasMarkers = std::ranges::any_of(
        layout_.Chunks, [](const auto &chunk) { return chunk.first == L"MARK" && chunk.second > 0; });
    return hasMarkers ? XStrList{L"markers"} : XStrList();
}

void clDecoder_DSD::FillAudioInfo(STQxAudioInfo &info)
{
    clDecoder::FillAudioInfo(info);
    info.FileSize = stream_.Frames * layout_.Channels * 3;
}

bool clDecoder_DSD::PrepareToDecode()
{
    using namespace std::string_view_literals;
    // The signatures contain zero bytes, so they need the sv suffix; a plain C string would end at
    // the first one.
    WarnIfConcatenated(input_, layout_.DataStart + layout_.DataSize,
                       layout_.IsDSF ? "DSD \x1C\0\0\0"sv : "FRM8\0\0\0"sv, report_);
    if (!isDoP_)
        return BeginPCM();
    const XStr obstacle = dop_.GetRateWarning(layout_.SampleRate);
    return obstacle.IsEmpty() || Fail(obstacle, "Open");
}

bool clDecoder_DSD::BeginPCM()
{
    if (pcm_.Begin(layout_.SampleRate, stream_.Format,
                   ignoreSettings_ ? XStr(L"-srcmethod=kaiser") : FormatConverterOptions()))
        return true;
    XWaveFormat source = stream_.Format;
    // The message names the rate after the first step, an eighth of the DSD rate: 352800 for
    // 2822400.
    source.SetSamplesPerSec(layout_.SampleRate / 8);
    return Fail(L"Error Converting from '" + source.ToText() + L"' to '" + stream_.Format.ToText() + L"'",
                "Open");
}

bool clDecoder_DSD::Seek(int64_t frame)
{
    if (isDoP_) {
        position_ = frame * 2;
        return true;
    }
    // The resampler starts a quarter of a second earlier, so that its filter is filled when the wanted frame
    // comes. Its start must be a whole number of both output frames and DSD bytes.
    const int64_t rate = stream_.Format->nSamplesPerSec, byteRate = layout_.SampleRate / 8;
    // For 96000 and 352800 the divisor is 2400, so 40 frames match 147 bytes. Frame 100010 minus
    // 24000 is 76010, which gives start = 1900, position_ = 279300 and skip_ = 100010 - 76000 =
    // 24010. Within the first quarter of a second, start is 0 and skip_ is the frame itself.
    const int64_t divisor = std::gcd(rate, byteRate);
    const int64_t start = std::max<int64_t>(frame - rate / 4, 0) / (rate / divisor);
    position_ = start * (byteRate / divisor);
    skip_ = frame - start * (rate / divisor);
    return BeginPCM();
}

bool clDecoder_DSD::Decode(STQxAudioBlock &block)
{
    constexpr int64_t maxBytes = 65536;
    std::span<uint8_t> samples;
    // The resampler may return nothing at first, and after a seek whole blocks may be dropped, so
    // this reads on until there is audio or the end is reached.
    while (samples.empty() && !block.Last) {
        const int64_t count = std::min(maxBytes, reader_.Bytes() - position_);
        block.Last = position_ + count == reader_.Bytes();
        samples =
            isDoP_ ? Embed(reader_.Read(position_, count)) : pcm_.Convert(ReadWithoutMute(count), block.Last);
        position_ += count;
        // With skip_ = 24010 and 17000 frames in the first round, all of these go, then 7010 of
        // the next round.
        const int64_t skipped = std::min(skip_, std::ssize(samples) / stream_.Format->nBlockAlign);
        samples = samples.subspan(skipped * stream_.Format->nBlockAlign);
        skip_ -= skipped;
    }
    block.Data = samples.data();
    block.Length = static_cast<uint32_t>(samples.size());
    return true;
}

std::span<uint8_t> clDecoder_DSD::Embed(const std::vector<XMem> &audio)
{
    // Two bytes of each channel make one sample of three bytes: 65536 bytes of two channels give
    // 32768 frames and 196608 bytes. An odd byte at the end is left out.
    const size_t frames = audio.front().size() / 2;
    embedded_.resize(frames * audio.size() * 3);
    EmbedDSD(
        frames, audio.size(), [&](size_t byte, size_t channel) { return audio[channel][byte]; },
        embedded_.data());
    return embedded_;
}

// Some files contain only zeros where they are silent. Decoded, that would be full scale. Replaces long runs
// of zeros by the idle pattern.
std::vector<XMem> clDecoder_DSD::ReadWithoutMute(int64_t count)
{
    constexpr int64_t minRun = 4096, minRunAtEnds = 10;
    // The margin of up to 4096 bytes on either side shows enough of a run that crosses the edge of
    // a block, so that the blocks on both sides treat it alike.
    const int64_t first = std::max<int64_t>(position_ - minRun, 0);
    const int64_t end = std::min(position_ + count + minRun, reader_.Bytes());
    std::vector<XMem> audio = reader_.Read(first, end - first);
    for (XMem &channel : audio) {
        for (auto at = channel.begin(); at != channel.end();) {
            const auto start = std::find(at, channel.end(), 0);
            at = std::find_if(start, channel.end(), [](uint8_t byte) { return byte != 0; });
            // The lower limit applies at the beginning and the end of the whole audio, not at the
            // edges of the part read here.
            const bool isAtEnd =
                (start == channel.begin() && first == 0) || (at == channel.end() && end == reader_.Bytes());
            if (at - start >= (isAtEnd ? minRunAtEnds : minRun))
                std::fill(start, at, DSDReader::Idle);
        }
        // Removes the margins again. At position_ 65536, first is 61440, so 4096 bytes go from the
        // front, and resize cuts off those at the back.
        channel.erase(channel.begin(), channel.begin() + (position_ - first));
        channel.resize(count);
    }
    return audio;
}

bool clDecoder_DSD::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    return UpdateTags(
        path, tags, removed, NTag::KeepCDTOC | NTag::KeepAlbumArt | NTag::KeepCRC | NTag::KeepID3Frames,
        [&](XFile &file) {
            EditDSFTag(file, id3Overrides_, [&](BaseTag &tag) { return tag.Change(tags, removed); });
            return true;
        });
}

// Goes the same way as ChangeTags, but with Remove as the edit; the ID3 overrides are passed in
// both cases.
bool clDecoder_DSD::RemoveTags(const XStr &path)
{
    return UpdateFile(path, "DeleteATag", [&](XFile &file) {
        EditDSFTag(file, id3Overrides_, &BaseTag::Remove);
        return true;
    });
}
