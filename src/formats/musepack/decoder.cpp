/*
 * Decodes Musepack files with the mpcdec library and edits their tags and ReplayGain values.
 * ReadHeader connects the library to the input through five callbacks and fills info_, on which
 * the tags, the properties and the search for damage rely. Decode then collects frames of the
 * demuxer into blocks and counts down remainingFrames_, which Seek sets anew. ChangeTags and
 * RemoveTags work on a path instead, and edit the gains in the stream header together with the
 * tags around the stream.
 */
#include "formats/musepack/decoder.h"

#include "audio/audio_texts.h"
#include "engine/bases/tags_around.h"
#include "engine/bases/trailing_audio.h"
#include "formats/musepack/packets.h"
#include "formats/musepack/stream_gains.h"
#include "tags/common_names.h"

#include <algorithm>

namespace
{

constexpr wchar_t OutputSetting[] = L"CodecOptions\\MPCDecodeTo";

// The data pointer is set in ReadHeader and refers to input_.
XMediaFile &FileOf(mpc_reader *reader)
{
    return *static_cast<XMediaFile *>(reader->data);
}

// A negative size reads nothing; without the limit, the cast to size_t would turn it into a huge
// one.
mpc_int32_t ReadFile(mpc_reader *reader, void *buffer, mpc_int32_t size)
{
    return static_cast<mpc_int32_t>(FileOf(reader).Read(buffer, static_cast<size_t>(std::max(size, 0))));
}

mpc_bool_t SeekFile(mpc_reader *reader, mpc_int32_t offset)
{
    return FileOf(reader).CanSeek() && FileOf(reader).Seek(offset);
}

mpc_int32_t TellFile(mpc_reader *reader)
{
    return static_cast<mpc_int32_t>(FileOf(reader).Tell());
}

// The library counts in 32 bits. A larger file is reported as INT32_MAX bytes, as a plain cast
// could give a negative size.
mpc_int32_t SizeOfFile(mpc_reader *reader)
{
    return static_cast<mpc_int32_t>(std::min<int64_t>(FileOf(reader).GetSize(), INT32_MAX));
}

mpc_bool_t CanSeekFile(mpc_reader *reader)
{
    return FileOf(reader).CanSeek();
}

// The field holds a loudness in steps of 1/256 dB, and the gain is what is lacking to the
// reference. A field of 256 thus gives a gain of 1 dB less than the reference.
XStr FormatGain(uint16_t field)
{
    return XStr::FromDouble(MPC_OLD_GAIN_REF - field / 256.0, 2) + L" dB";
}

// The field is the peak in steps of 1/256 dB on the scale of 16-bit samples. For example, 23119 /
// 256 is about 90.31 dB, which is a sample value of about 32767 and so a peak of about 1.
XStr FormatPeak(uint16_t field)
{
    return XStr::FromDouble(std::pow(10, field / 256.0 / 20) / 32767, 6);
}

}   // namespace

const DecoderDescription &clDecoder_MPC::Describe() const
{
    static constexpr FileType decodes[] = {
        {L".mpc", L"Musepack"}, {L".mpp", L"Musepack"}, {L".mp+", L"Musepack"}};
    static constexpr const wchar_t *streams[] = {
        L"audio/musepack", L"application/musepack", L"audio/x-musepack", L"application/x-musepack",
        L"audio/mpc",      L"application/mpc",      L"audio/x-mpc",      L"application/x-mpc"};
    static constexpr ModuleOption options[] = {SampleTypeOption(OutputSetting)};
    static constexpr DecoderDescription description = {
        .Description = L"Musepack Decoder",
        .Decodes = decodes,
        .StreamingDecodes = streams,
        .PropertyElements = L"Audio Quality\rChannel Coupling\rEncoder\rEncoder Settings\rSample "
                            L"Count\rGapless\rID Tag\rContains",
        .DefaultPropertyElements = L"Audio Quality\rEncoder\rEncoder Settings\rContains",
        .IDTagOptions = {},
        .Options = options,
    };
    return description;
}

bool clDecoder_MPC::ReadHeader()
{
    if (!input_.FetchWhole())
        return false;
    // The demuxer keeps a pointer to this structure and calls through it during decoding, so it
    // must be a member and not a local variable.
    reader_ = {ReadFile, SeekFile, TellFile, SizeOfFile, CanSeekFile, &input_};
    demuxer_.reset(mpc_demux_init(&reader_));
    if (!demuxer_)
        return Fail(L"Error reading mpc file, is corrupt?", "Open");
    mpc_demux_get_info(demuxer_.get(), &info_);
    SetFormat(info_.channels, info_.sample_freq, ChooseSampleType(OutputSetting));
    stream_.Frames = remainingFrames_ = mpc_streaminfo_get_length_samples(&info_);
    stream_.BitRate = static_cast<int32_t>(info_.average_bitrate);
    return true;
}

void clDecoder_MPC::ReadTags(NTag &tags, XStr &kinds)
{
    // This must come first, so that the values from the header can replace the fields it adds.
    AddTagsAround(tags, kinds);
    // The values in the stream header take precedence over those in the tag. 0 means that there is none.
    const auto add = [&tags](StreamGains::Fields field, uint16_t value, XStr (*format)(uint16_t)) {
        if (value == 0)
            return;
        tags.RemoveByName(ReplayGainFields[field]);
        tags.Add(ReplayGainFields[field], format(value));
    };
    add(StreamGains::TrackGain, info_.gain_title, FormatGain);
    add(StreamGains::AlbumGain, info_.gain_album, FormatGain);
    add(StreamGains::TrackPeak, info_.peak_title, FormatPeak);
    add(StreamGains::AlbumPeak, info_.peak_album, FormatPeak);
}

void clDecoder_MPC::FillProperties(NTag &properties)
{
    // At least 1, because the bit rate is divided by it.
    const uint32_t channels = std::max<uint32_t>(info_.channels, 1);
    properties.Add(L"Audio Quality", LossyQualityName(stream_.BitRate / channels,
                                                      {.Medium = 63500, .High = 85500, .VeryHigh = 100000}));
    properties.Add(L"Encoder", L"Musepack " + XStr::FromAnsi(info_.encoder));
    XStr settings = XStr::FromAnsi(info_.profile_name ? info_.profile_name : "");
    // A version byte of 0x17 is shown as "(SV7)", after two spaces if there is a profile name.
    if (const uint32_t version = info_.stream_version & 0xF)   // the upper bits are the minor version
        settings += XStr::Printf(L"%s(SV%u)", settings.IsEmpty() ? L"" : L"  ", version);
    if (!settings.IsEmpty())
        properties.Add(L"Encoder Settings", settings);
    properties.Add(L"Channel Mapping", FormatSpeakers(XWaveFormat(stream_.Format->nChannels, 44100, 16)));
    if (info_.ms && info_.channels == 2)
        properties.Add(L"Channel Coupling", L"Stereo  (Mid Side)");
    AddCommonProperties(properties, info_.is_true_gapless);
}

// Damage only leads to a warning, and decoding goes on. The check reads from packet to packet
// through the file, so it is left out for inputs that can't seek, whose chapters then aren't
// counted either.
bool clDecoder_MPC::PrepareToDecode()
{
    if (input_.CanSeek() && LacksPackets())
        ReportDamage(L"Warning: the file is damaged, some of its audio or tags may be missing.", "Open");
    return true;
}

// Whether something else takes the place of packets before the end of the stream, or of the tags behind it.
bool clDecoder_MPC::LacksPackets()
{
    constexpr std::string_view signature = "MPCK";
    int64_t position = info_.header_position;
    char start[signature.size()];
    if (!input_.ReadAt(position, start, sizeof start) || std::string_view(start, sizeof start) != signature)
        return false;   // an older version, which has no packets
    position += std::ssize(signature);
    std::optional<MPCPacket> packet = ReadMPCPacket(input_, position);
    // ReadMPCPacket rejects a packet that is smaller than its own header, so the position grows by
    // at least 3 bytes each time and the loop ends. Only the headers are read, and the chapters
    // are counted on the way.
    while (packet && !packet->IsEnd()) {
        chapterCount_ += packet->Key() == "CT";
        position += packet->Size;
        packet = ReadMPCPacket(input_, position);
    }
    // The loop ends with a packet only if that is the end packet.
    return !packet;
}

// The library would change its place in the file if it were asked for the chapters.
XStrList clDecoder_MPC::ListFurtherContents() const
{
    // A single chapter is not worth mentioning.
    return chapterCount_ > 1 ? XStrList{L"chapters"} : XStrList();
}

bool clDecoder_MPC::Decode(STQxAudioBlock &block)
{
    constexpr size_t minSamples = 1 << 16;
    size_t count = 0;
    while (count < minSamples && !block.Last) {
        // The loop goes on while count is below minSamples, so a frame may start just before that
        // limit and needs a full decoder buffer behind it.
        samples_.resize(minSamples + MPC_DECODER_BUFFER_LENGTH);
        mpc_frame_info frame = {.samples = 0, .bits = 0, .buffer = &samples_[count], .is_key_frame = 0};
        if (mpc_demux_decode(demuxer_.get(), &frame) != MPC_STATUS_OK)
            return Fail(L"Error decoding mpc stream, file is corrupted?");
        // The library marks the end of the stream with -1 bits. Such a frame holds no samples.
        block.Last = frame.bits == -1;
        // This counts the values of all channels. A stereo frame of 1152 samples adds 2304, so a
        // block takes 29 such frames to pass 65536.
        if (!block.Last)
            count += size_t{frame.samples} * stream_.Format->nChannels;
    }
    remainingFrames_ -= static_cast<int64_t>(count / stream_.Format->nChannels);
    // The stated length may be reached before the library reports the end, so either of them
    // starts the search.
    if (block.Last || remainingFrames_ <= 0)
        WarnIfFollowedByAudio();
    Deliver(samples_.data(), count, block);
    return true;
}

// Looks for the start of another Musepack stream behind the one just decoded.
void clDecoder_MPC::WarnIfFollowedByAudio()
{
    constexpr int64_t maxReadAhead = 65536;   // of the library
    // The library may have read past the end of this stream already, so the search starts earlier
    // by that much. It never starts at the header itself, whose signature would be taken for a
    // second stream.
    const int64_t offset = std::max<int64_t>(input_.Tell() - maxReadAhead, info_.header_position + 1);
    // Older streams have the whole version byte behind "MP+", including the minor version, so only
    // a stream of the same version matches. The array has no terminating zero, hence the explicit
    // size below.
    const char oldSignature[] = {'M', 'P', '+', static_cast<char>(info_.stream_version)};
    WarnIfConcatenated(
        input_, offset,
        info_.stream_version == 8 ? "MPCKSH" : std::string_view(oldSignature, sizeof oldSignature), report_);
}

bool clDecoder_MPC::Seek(int64_t frame)
{
    // Decode compares this with 0 to notice the end, so it must follow each jump.
    remainingFrames_ = stream_.Frames - frame;
    return input_.CanSeek() &&
           mpc_demux_seek_sample(demuxer_.get(), static_cast<mpc_uint64_t>(frame)) == MPC_STATUS_OK;
}

// Moves ReplayGain fields from the tags to the stream header, and writes the other fields to the
// APE tag. A failure to store the gains is reported, but doesn't change the result, which tells
// whether the tags were written.
bool clDecoder_MPC::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    bool areGainsWritten = true;
    const auto change = [&](XFile &file) {
        StreamGains gains;
        XStrList replaced = removed;   // other programs store gains in the APE tag
        bool writesGains = false, removesGains = false;
        for (size_t field = 0; field < StreamGains::Count; ++field) {
            if (const XStr text = tags.TakeValue(ReplayGainFields[field]); !text.IsEmpty()) {
                gains.Values[field] = ParseDouble(text);
                replaced.Add(ReplayGainFields[field]);
                writesGains = true;
            } else if (removed.Find(ReplayGainFields[field], true)) {
                // None is stored as 0, which ReadTags takes as no value. Fields that are neither
                // given nor removed stay unset, and WriteTo keeps them.
                gains.Values[field] = StreamGains::None;
                removesGains = true;
            }
        }
        PendingEdit edit(file);
        // If the file has no fields for gains, there is nothing to remove.
        if (writesGains || removesGains)
            areGainsWritten = gains.WriteTo(edit) || !writesGains;
        // Once the header has the new gains, copies in the APE tag would be outdated, so they are
        // removed too. If the gains could not be written, the old copies stay.
        TagsAround(edit).ChangeApe(tags, areGainsWritten ? replaced : removed);
        return true;
    };
    const bool isWritten = UpdateTags(path, tags, removed, NTag::KeepCDTOC | NTag::KeepAlbumArt, change);
    if (!areGainsWritten)
        Fail(L"Writing ReplayGain failed", "WriteIDTags");
    return isWritten;
}

bool clDecoder_MPC::RemoveTags(const XStr &path)
{
    return UpdateFile(path, "DeleteATag", [](XFile &file) {
        PendingEdit edit(file);
        StreamGains none;
        // All four values are cleared, not just those that are in use.
        none.Values.fill(StreamGains::None);
        (void)none.WriteTo(edit);   // without fields for gains, there is nothing to remove
        TagsAround tags(edit);
        tags.Ape.MaxSearched = TagAPEv2::LongSearch;
        tags.Remove();
        return true;
    });
}
