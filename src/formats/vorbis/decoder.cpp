/*
 * Decodes Ogg Vorbis with VorbisReader and hands Ogg files with other contents to other decoders.
 * ReadHeader decides this from the first pages before it opens vorbis_, whose format, length and
 * bit rate then go into stream_ for the later steps. PrepareToDecode, Decode and Seek share
 * hasOutput_, which separates a file without any audio from the normal end of one. AcceptError
 * decides which of the library's errors end decoding.
 */
#include "formats/vorbis/decoder.h"

#include "audio/audio_texts.h"
#include "formats/ogg/comments.h"
#include "tags/vorbis/ogg_pages.h"

#include <algorithm>

#include <strings.h>

namespace
{

constexpr wchar_t OutputSetting[] = L"CodecOptions\\OggDecodeTo";

// The other codecs in Ogg files, recognised by the first bytes of the first packet.
struct OtherCodec {
    std::string_view Signature;
    const wchar_t *Name;
    const wchar_t *FileName;   // its extension selects the decoder
};
// The first literal is split because F is a hexadecimal digit and would otherwise become part of
// the escape \x7F.
constexpr OtherCodec OtherCodecs[] = {
    {"\x7F"
     "FLAC",
     L"FLAC", L"asdf.flac"},
    {"OpusHead", L"Opus", L"asdf.opus"},
    {"Speex", L"Speex", L"asdf.spx"},
};

// The byte added is the segment table, which has one entry when the page holds a single packet of
// less than 255 bytes. With Ogg's page header of 27 bytes, the packet starts at offset 28, and the
// longest signature here, OpusHead, ends at 36, within StartSize.
constexpr size_t PacketStart = OggPage::HeaderSize + 1;   // offset of the first packet
constexpr size_t StartSize = 40;                          // bytes that suffice to recognise the codec
constexpr wchar_t NoOutput[] = L"Decoder produced no output.";

// Unlike HasInterleavedStreams, this also counts a Skeleton stream: after it, the first packet doesn't show
// the codec of the audio.
bool BeginsWithSeveralStreams(XMediaFile &file)
{
    // Compares the serial numbers of the first two pages. In a multiplexed file the first pages of
    // the streams come before any other page, so the second page already has another number. Input
    // that can't seek counts as a single stream, because the pages read here could not be read
    // again.
    OggPage page;
    if (!file.CanSeek() || !file.Seek(FindOggStart(file)))
        return false;
    OggReader reader(file);
    reader.Next(page);
    if (page.IsEmpty())
        return false;
    // Kept in a variable, since the next call replaces the page.
    const uint32_t serial = page.Serial();
    reader.Next(page);
    return !page.IsEmpty() && page.Serial() != serial;
}

struct Release {
    const char *Vendor;
    const wchar_t *Name;
};
constexpr Release Releases[] = {
    {"Xiph.Org libVorbis I 20090709", L"Vorbis 1.2.3"},
    {"Xiph.Org libVorbis I 20070622", L"Vorbis 1.2.0"},
    {"Xiph.Org libVorbis I 20050304", L"Vorbis 1.1.2"},
    {"Xiph.Org libVorbis I 20030909", L"Vorbis 1.0.1"},
    {"Xiph.Org libVorbis I 20020717", L"Vorbis 1.0.0"},
    {"Xiphophorus libVorbis I 20010615", L"Vorbis 1.0.0 RC1"},
    {"Xiphophorus libVorbis I 20010813", L"Vorbis 1.0.0 RC2"},
    {"Xiphophorus libVorbis I 20011217", L"Vorbis 1.0.0 RC3"},
    {"Xiphophorus libVorbis I 20011231", L"Vorbis 1.0.0 RC3"},
    {"Xiphophorus libVorbis I 20000508", L"Vorbis 1.0.0 Beta 1, or 2"},
    {"Xiphophorus libVorbis I 20001031", L"Vorbis 1.0.0 Beta 3"},
    {"Xiphophorus libVorbis I 20010225", L"Vorbis 1.0.0 Beta 4"},
    {"Xiphophorus libVorbis I 20010816 (GTune 1)", L"Vorbis 1.0.0 RC2 (GT1)"},
    {"Xiphophorus libVorbis I 20011014 (GTune 2)", L"Vorbis 1.0.0 RC2 (GT2)"},
    {"Xiph.Org/Sjeng.Org libVorbis I 20020717 (GTune 3, beta 1)", L"Vorbis 1.0.0 GT3B1"},
};

// Compares the whole vendor string, ignoring case: "Xiph.Org libVorbis I 20070622" becomes "Vorbis
// 1.2.0". Unlisted vendors are shown as they are. The vendor must not be null.
XStr DescribeEncoder(const char *vendor)
{
    const auto *release = std::ranges::find_if(
        Releases, [vendor](const Release &release) { return strcasecmp(release.Vendor, vendor) == 0; });
    return release == std::end(Releases) ? XStr::FromAnsi(vendor) : XStr(release->Name);
}

// The bit rate is constant if the three values agree. A nominal rate of 128000 without limits
// counts as variable, as does one with differing limits.
bool IsVBR(const vorbis_info &info)
{
    return info.bitrate_upper != info.bitrate_nominal || info.bitrate_nominal != info.bitrate_lower;
}

XStr DescribeSettings(const vorbis_info &info, int32_t average)
{
    if (IsVBR(info))
        return XStr::Printf(L"Variable Bit Rate %d kbps", average / 1000);
    // All three values are equal here. If the header leaves them unset, at 0 or below, the
    // measured average is shown instead.
    return XStr::Printf(L"Constant Bit Rate %d kbps",
                        (info.bitrate_upper < 1 ? average : info.bitrate_upper) / 1000);
}

}   // namespace

const DecoderDescription &clDecoder_Vorbis::Describe() const
{
    static constexpr FileType decodes[] = {{L".ogg", L"Ogg Vorbis"}, {L".oga", L"Ogg Vorbis"}};
    static constexpr const wchar_t *streams[] = {L"audio/ogg", L"application/ogg", L"audio/x-ogg",
                                                 L"application/x-ogg"};
    static constexpr ModuleOption tagOptions[] = {
        {L"Force Uppercase Elements", L"Tagging\\OggTagForceUppercase", {L"No", L"Yes"}},
        {L"Map: Label", L"Tagging\\OGGVCMap_Label1", {L"Leave as Label", L"To Organization"}},
        {L"Map: Conductor", L"Tagging\\OGGVCMap_Conductor1", {L"Leave as Conductor", L"To Performer"}},
        {L"Map: Comment", L"Tagging\\OGGVCMap_Comment1", {L"Leave as Comment", L"To Description"}},
        {L"Map: Year", L"Tagging\\OGGVCMap_Year", {L"To Date", L"Leave as Year"}},
        {L"Map: Album Artist",
         L"Tagging\\OGGVCMap_AlbumArtist",
         {L"To AlbumArtist", L"Leave as Album Artist"}},
        {L"Map: Catalog #",
         L"Tagging\\OGGVCMap_Catalog",
         {L"To CATALOGNUMBER", L"Leave as Catalog #", L"To LABELNO", L"To PRODUCTNUMBER"}},
        {L"Album Art", L"Tagging\\OGGVC_AlbumArt", {L"Store", L"Drop"}},
    };
    static constexpr ModuleOption options[] = {
        {L"Output", OutputSetting, {L"16 bit", L"32 bit IEEE Float"}},
        {L"Stream Errors",
         L"CodecOptions\\OggReportErrors",
         {L"Report as Information", L"Report as Error", L"Ignore"}},
    };
    static constexpr DecoderDescription description = {
        .Description = L"Ogg Vorbis Decoder",
        .Decodes = decodes,
        .StreamingDecodes = streams,
        .PropertyElements = L"Audio Quality\rChannel Coupling\rEncoder\rEncoder Settings\rSample "
                            L"Count\rGapless\rID Tag\rContains",
        .DefaultPropertyElements = L"Audio Quality\rEncoder\rEncoder Settings\rContains",
        .IDTagOptions = tagOptions,
        .Options = options,
        .HasChapterComments = true,
    };
    return description;
}

// Answers whether the tags of the file in Text1 can be written, going by its content and not by
// its extension. An .ogg file with Opus or FLAC inside gets 0, as does one that can't be opened or
// is too short. The extra 1 in the offset skips the packet type, which precedes "vorbis" in the
// packet.
bool clDecoder_Vorbis::Get(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::CanWriteIDTags)
        return clOggDecoder::Get(name, value);
    XMediaFile file;
    char start[StartSize];
    value.Number = file.Open(value.Text1) && file.ReadAt(FindOggStart(file), start, sizeof start) &&
                   strncasecmp(start + PacketStart + 1, "vorb", 4) == 0;
    return true;
}

bool clDecoder_Vorbis::ReadHeader()
{
    // Returns what ReadHeader has to return: success if the other decoder took over, else a
    // reported failure. Without a file name FFmpeg gets the file.
    const auto handOver = [this](const wchar_t *name, const wchar_t *fileName) {
        StdReportDebug(XStr::Printf(L"Loading %s Sub-Decoder", name), report_, "LoadExternDecoder");
        return (fileName ? DelegateTo(fileName) : HandOverToFFmpeg()) ||
               Fail(XStr::Printf(L"Error loading %s Sub-Decoder", name), "LoadExternDecoder");
    };
    // Comes before the test of the signatures, which look at the first stream's packet alone and
    // could name the wrong codec.
    if (BeginsWithSeveralStreams(input_)) {
        StdReportDebug(L"Audio file is Ogg-multiplex", report_, "Open");
        return handOver(L"FFmpeg", nullptr);
    }
    char bytes[StartSize];
    // On input that can't seek, these bytes are gone after reading, so they are passed to
    // vorbis_.Open below.
    const std::string_view start(bytes, OggInput(input_).Read(bytes, sizeof bytes));
    for (const OtherCodec &codec : OtherCodecs) {
        // The size has to be tested first, as substr throws if the offset is beyond the end.
        // Shorter input is left to vorbis_.Open, which reports what is wrong with it.
        if (start.size() == StartSize && start.substr(PacketStart).starts_with(codec.Signature)) {
            StdReportDebug(XStr::Printf(L"Audio file is Ogg-%s", codec.Name), report_, "Open");
            return handOver(codec.Name, codec.FileName);
        }
    }
    // Other inputs begin with the first page again.
    if (const int error = vorbis_.Open(MakeInput(), input_.CanSeek() ? std::string_view() : start))
        return Fail(error == OV_ENOTVORBIS ? XStr(L"Unsupported file format.")
                                           : XStr::Printf(L"Error opening ogg file (%d)", error),
                    "Open");
    const vorbis_info &info = vorbis_.Info();
    if (info.channels > 8)
        return Fail(L"Invalid number of channels.", "Open");
    // A choice other than Int16 leads to Float32.
    SetFormat(info.channels, info.rate, ChooseSampleType(OutputSetting) == Int16 ? Int16 : Float32);
    stream_.Frames = vorbis_.Frames();
    stream_.BitRate = vorbis_.BitRate();
    FindFurtherContents(vorbis_);
    return true;
}

void clDecoder_Vorbis::ReadTags(NTag &tags, XStr &kinds)
{
    FillTags(CopyComments(vorbis_.Comments()), OggVorbisComments, tags, kinds);
}

void clDecoder_Vorbis::FillProperties(NTag &properties)
{
    const vorbis_info &info = vorbis_.Info();
    // The quality is judged by the bit rate per channel, and a variable bit rate counts for 20%
    // more: 128000 bit/s in stereo are 64000 per channel, rated as 76800. The factor is 64-bit so
    // that the product can't overflow.
    const int32_t rate = stream_.BitRate / info.channels;
    properties.Add(L"Audio Quality", LossyQualityName(IsVBR(info) ? rate * 12LL / 10 : rate));
    if (const vorbis_comment *const comments = vorbis_.Comments(); comments && comments->vendor)
        properties.Add(L"Encoder", DescribeEncoder(comments->vendor));
    properties.Add(L"Encoder Settings", DescribeSettings(info, stream_.BitRate));
    // A negative length means that it is unknown, and the count is left out.
    if (stream_.Frames >= 0)
        properties.Add(L"Sample Count", FormatCount(stream_.Frames));
    // The channel count is what comes from the stream; the rate and the sample size are fixed
    // values to complete the format.
    properties.Add(L"Channel Mapping", FormatSpeakers(XWaveFormat(stream_.Format->nChannels, 44100, 16)));
    AddCommonProperties(properties, true);
}

bool clDecoder_Vorbis::PrepareToDecode()
{
    // An unknown length is negative and passes this test; Decode then notices if nothing comes.
    if (stream_.Frames == 0)   // for example a download that stopped after the headers
        return Fail(NoOutput, "Open");
    BeginAudio(vorbis_, stream_.Format->nSamplesPerSec);
    hasOutput_ = false;
    return true;
}

bool clDecoder_Vorbis::Decode(STQxAudioBlock &block)
{
    if (!ReadAudio(samples_, block.Last))
        return false;
    // Once set, it stays set, so an empty block is an error at the start but not after audio has
    // been delivered.
    hasOutput_ = hasOutput_ || !samples_.empty();
    if (!hasOutput_)
        return Fail(NoOutput, "DecodeBlock");
    Deliver(samples_.data(), samples_.size(), block);
    return true;
}

// A hole, meaning missing or damaged data between pages, is the one error that need not end
// decoding: the user's option for stream errors goes to AcceptDamage, whose answer counts. The
// other errors fail with a text of their own or a general one.
bool clDecoder_Vorbis::AcceptError(int64_t error)
{
    if (error == OV_EBADLINK)
        return Fail(L"Error ogg vorbis audio stream is corrupted.", "DecodeBlock");
    if (error == OV_HOLE)
        return AcceptDamage(L"Error ogg vorbis audio stream is corrupted.", "DecodeBlock",
                            ChosenOption(L"CodecOptions\\OggReportErrors"));
    return Fail(error == VorbisReader::FormatChanged ? L"Audio format changed in mid-file."
                : error == OV_EREAD                  ? L"Error reading file."
                                                     : L"Unknown decoding error.",
                "DecodeBlock");
}

bool clDecoder_Vorbis::Seek(int64_t frame)
{
    hasOutput_ |= frame > 0;   // at the end of the file, no output is no error
    // Limits the target to the end: with 1,000,000 frames, a seek to 1,200,000 goes to 1,000,000.
    // With an unknown length there is nothing to limit it to.
    return vorbis_.Seek(stream_.Frames < 0 ? frame : std::min(frame, stream_.Frames));
}

void clDecoder_Vorbis::CloseStream()
{
    vorbis_.Close();
}
