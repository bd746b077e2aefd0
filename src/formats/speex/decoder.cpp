/*
 * Decodes Ogg Speex to interleaved 16-bit samples and reads and changes the file's tags.
 * ReadHeader runs through the packets once, which gives the comments, the length and the encoder's
 * delay without decoding audio. That pass uses up packets_, so PrepareToDecode ends with Seek(0),
 * where Rewind builds the packet reader and the frame decoder anew. Decode continues from there
 * and drops the first skip_ frames, as set by Seek.
 */
#include "formats/speex/decoder.h"

#include "engine/bases/trailing_audio.h"
#include "formats/ogg/edit_tags.h"
#include "formats/ogg/input.h"
#include "tags/vorbis/mapping.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

static constexpr const wchar_t *Corrupt = L"Error reading speex file, is corrupt?";

const DecoderDescription &clDecoder_Speex::Describe() const
{
    static constexpr FileType decodes[] = {{L".spx", L"Speex"}};
    static constexpr DecoderDescription description = {
        .Description = L"Speex Decoder",
        .Decodes = decodes,
        .StreamingDecodes = {},
        .PropertyElements =
            L"Audio Quality\rEncoder\rEncoder Settings\rSample Count\rGapless\rID Tag\rContains",
        .DefaultPropertyElements = L"Audio Quality\rEncoder\rEncoder Settings\rContains",
        .IDTagOptions = {},
        .Options = {},
        .HasChapterComments = true,
    };
    return description;
}

// Replacing packets_ and decoder_ also resets HasGap, IsChained and the prediction state. The
// header comes first, then the comments, then extra_headers packets that are skipped. Throws when
// the stream ends before that, which ReadHeader turns into a failure.
void clDecoder_Speex::Rewind()
{
    ogg_packet packet;
    const auto next = [&]() -> const ogg_packet & {
        if (!packets_->Next(packet))
            throw std::runtime_error(XStr(Corrupt).ToUTF8());
        return packet;
    };
    packets_.emplace(ogg_);
    decoder_.emplace(next());
    next();
    std::span<const uint8_t> bytes(packet.packet, static_cast<size_t>(packet.bytes));
    comments_ = {};
    hasComments_ = comments_.Read(bytes);
    for (int extra = decoder_->Header().extra_headers; extra > 0; --extra)
        next();
}

// The first granule position is less than the number of frames decoded so far; the difference is the
// encoder's delay. The last granule position is the length.
void clDecoder_Speex::FindLengthAndDelay()
{
    int64_t decoded = 0;
    delay_ = stream_.Frames = 0;
    for (ogg_packet packet; packets_->Next(packet);) {
        decoded += decoder_->PacketSamples();
        // libogg gives -1 for a packet that isn't the last to end on its page. Such packets still
        // count in decoded.
        if (packet.granulepos <= 0)
            continue;
        // With 160 samples per packet, a first position of 7960 after 50 packets gives 8000 - 7960
        // = 40 frames, plus the lookahead. In the last packet of the stream, a lower position can
        // also mean that the end is cut, so no delay is derived from it.
        if (stream_.Frames == 0 && !packet.e_o_s && decoded > packet.granulepos)
            delay_ = decoded - packet.granulepos + decoder_->Lookahead();
        stream_.Frames = std::min<int64_t>(packet.granulepos, decoded);
    }
}

bool clDecoder_Speex::ReadHeader()
try {
    if (!input_.FetchWhole())
        return false;
    ogg_ = OggInput(input_);
    hasFurtherStreams_ = HasInterleavedStreams(input_);
    ogg_.Examine();
    Rewind();
    FindLengthAndDelay();
    const SpeexHeader &header = decoder_->Header();
    stream_.Format.SetPCM(static_cast<uint16_t>(header.nb_channels), static_cast<uint32_t>(header.rate), 16);
    // The average over the whole file: 1,000,000 bytes at 16000 Hz with 3,200,000 frames give
    // 40000 bit/s. The lower bound of 1 avoids a division by zero when no length was found.
    stream_.BitRate = static_cast<int32_t>(std::min<int64_t>(
        input_.GetSize() * 8 * header.rate / std::max<int64_t>(stream_.Frames, 1), INT32_MAX));
    return true;
} catch (const std::runtime_error &error) {
    return Fail(XStr::FromUTF8(error.what()), "Open");
}

void clDecoder_Speex::ReadTags(NTag &tags, XStr &kinds)
{
    if (!hasComments_)
        ReportDamage(L"The comments of this Speex file are damaged.", "ReadIDTags");
    VorbisCommentsToTag(comments_, SpeexComments, tags);
    kinds = comments_.List.empty() ? L"" : L"Speex";
    AddTagsAround(tags, kinds);
    RequireAllComments(comments_);
}

void clDecoder_Speex::FillProperties(NTag &properties)
{
    constexpr std::wstring_view prefix = L"Encoded with ";
    const XStr vendor = XStr::FromAnsi(comments_.Vendor);
    properties.Add(L"Audio Quality", L"Low (Lossy)");
    if (!vendor.IsEmpty())
        properties.Add(L"Encoder",
                       vendor.StartsWith(prefix, true) ? vendor.Mid(std::ssize(prefix) + 1) : vendor);
    properties.Add(L"Encoder Settings",
                   XStr::Printf(L"%s Bit Rate %d kbps Compression",
                                decoder_->Header().vbr ? L"Variable" : L"Constant", stream_.BitRate / 1000));
    AddCommonProperties(properties, false);
}

bool clDecoder_Speex::PrepareToDecode()
{
    if (stream_.Frames == 0)
        return Fail(Corrupt, "Open");
    // IsChained is known from the pass in ReadHeader and must be read before Seek(0), which
    // replaces packets_.
    if (packets_->IsChained)
        WarnAudioAfterEnd(report_);
    for (const XStr &damage : ogg_.Check.ListDamage(true))
        ReportDamage(damage, "Open");
    damageReported_ = false;
    return Seek(0);
}

XStrList clDecoder_Speex::ListFurtherContents() const
{
    return hasFurtherStreams_ ? XStrList{L"further streams"} : XStrList();
}

bool clDecoder_Speex::Decode(STQxAudioBlock &block)
{
    constexpr size_t minSamples = 1 << 15;
    const int64_t channels = stream_.Format->nChannels;
    samples_.clear();
    // The size is tested first, since Next would otherwise take a packet from the stream that is
    // never decoded.
    for (ogg_packet packet; samples_.size() < minSamples && !(block.Last = !packets_->Next(packet));) {
        const bool isIntact = decoder_->Decode(packet, samples_) && !packets_->HasGap;
        if (!isIntact && !std::exchange(damageReported_, true))
            ReportDamage(Corrupt, "DecodeBlock");
        // With skip_ = 200 and 160 frames per packet, the first packet is dropped whole and the
        // second loses 40 frames. While frames remain to be skipped, samples_ is empty after each
        // round, so erasing at its start hits the right ones.
        const int64_t skipped = std::min(skip_, std::ssize(samples_) / channels);
        samples_.erase(samples_.begin(), samples_.begin() + skipped * channels);
        skip_ -= skipped;
    }
    block.Data = reinterpret_cast<uint8_t *>(samples_.data());
    block.Length = static_cast<uint32_t>(samples_.size() * sizeof samples_[0]);
    return true;
}

// Speex predicts each frame from earlier ones, so only decoding from the start gives exact samples.
bool clDecoder_Speex::Seek(int64_t frame)
{
    Rewind();
    skip_ = delay_ + frame;
    return true;
}

bool clDecoder_Speex::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    return UpdateTags(path, tags, removed, NTag::KeepAlbumArt, [&](XFile &file) {
        ChangeOggFileTags(file, OggCodec::Speex, tags, removed);
        return true;
    });
}

bool clDecoder_Speex::RemoveTags(const XStr &path)
{
    return UpdateFile(path, "DeleteATag", [](XFile &file) {
        RemoveOggFileTags(file, OggCodec::Speex);
        return true;
    });
}
