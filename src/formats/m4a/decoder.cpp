/*
 * Turns MP4 audio tracks and raw AAC streams into samples, and reads, changes or removes their
 * tags. ReadHeader tells the two kinds apart, then sets up packets_, the output format and, for
 * tracks, the parts to be played. Decode gathers packets into blocks and lets EndPart cut them
 * where a part ends. Seek and EndPart both go through MoveTo, which keeps part_, framesLeft_ and
 * the position of packets_ in step. MP4 files without a usable track, and raw streams that change
 * their format, are handed to another module. Track pointers refer to file_, and track packets are
 * read through reader_, so both must outlast the decoding.
 */
#include "formats/m4a/decoder.h"

#include "audio/audio_texts.h"
#include "audio/speaker_layout.h"
#include "core/files/files.h"
#include "core/text/number_format.h"
#include "engine/bases/tags_around.h"
#include "engine/bases/trailing_audio.h"
#include "formats/m4a/adif_file.h"
#include "formats/m4a/adts_packets.h"
#include "formats/m4a/lossless_speakers.h"
#include "formats/m4a/raw_aac_tags.h"
#include "tags/id3/id3v1.h"

#include <algorithm>
#include <bit>
#include <cstring>

using namespace lib4pm;

static constexpr wchar_t IsCorrupt[] = L"Error m4a audio file is corrupt.";

// The tables are static because the returned reference leads to them after the call has ended.
const DecoderDescription &clDecoder_M4A::Describe() const
{
    static constexpr FileType decodes[] = {{L".m4a", L"m4a Audio"},
                                           {L".mp4", L"mp4"},
                                           {L".m4b", L"m4b Audio Book"},
                                           {L".3gp", L"3GPP"},
                                           {L".aac", L"AAC Audio"}};
    static constexpr const wchar_t *streams[] = {
        L"audio/mp4",   L"application/mp4",   L"audio/m4a",   L"application/m4a",
        L"audio/x-mp4", L"application/x-mp4", L"audio/x-m4a", L"application/x-m4a",
        L"audio/mpeg4", L"application/mpeg4", L"audio/aacp",  L"audio/aac"};
    static constexpr ModuleOption tagOptions[] = {
        {L"M4A Layout",
         L"Tagging\\M4aFileOrder",
         {L"Optimized for Streaming (Fast Start)", L"Streaming Incompatible"}},
        {L"Tag Padding",
         L"Tagging\\M4aTagPadding",
         {L"2 KB", L"(none)", L"1 KB", L"4 KB", L"8 KB", L"16 KB", L"32 KB", L"64 KB"}},
        {L"Multi Tagging",
         L"Tagging\\M4aMultiTagHandling",
         {L"Separate Multi Items", L"Separate Multi Items (reverse order)",
          L"As a single tag '/' separated"}},
    };
    // The position of a choice is the number that Option returns. The output choices must
    // therefore keep the order of the types in SetAACFormat, where 1 gives 24 bit, and any choice
    // but the first must mean to continue after errors.
    static constexpr ModuleOption options[] = {
        {L"Corrupt m4a File",
         L"CodecOptions\\m4aIgnoreErrors",
         {L"Stop Decoding on Error", L"Continue Decoding (show error as information)"}},
        {L"Output (AAC)", L"CodecOptions\\M4aDecodeTo", {L"16 bit", L"24 bit", L"32 bit"}},
    };
    static constexpr DecoderDescription description = {
        .Description = L"m4a / mp4 Decoder",
        .Decodes = decodes,
        .StreamingDecodes = streams,
        .PropertyElements =
            L"Audio Quality\rEncoder\rEncoder Settings\rSample Count\rGapless\rID Tag\rContains\rAtoms",
        .DefaultPropertyElements = L"Audio Quality\rEncoder\rEncoder Settings\rContains",
        .IDTagOptions = tagOptions,
        .Options = options,
    };
    return description;
}

// All files without an MP4 header are treated as raw AAC, whatever their extension.
static bool IsRawAAC(XMediaFile &file)
{
    // A content type of AAC settles the matter without reading. Otherwise bytes 4 to 7 decide,
    // where MP4 files have "ftyp". If the eight bytes can't be read, the result is false and the
    // input is handled as MP4.
    const XStr type = file.ContentType();
    char head[8];
    return type.Equals(L"audio/aacp", true) || type.Equals(L"audio/aac", true) ||
           (file.ReadAt(0, head, sizeof head) && std::memcmp(head + 4, "ftyp", 4) != 0);
}

// Unlike Option, this asks for the settings even if IgnoresSettings holds. The open file and the
// functions that change files share it.
static MP4TagOptions TagOptions()
{
    return {.FileOrder = ChosenOption(L"Tagging\\M4aFileOrder"),
            .Padding = ChosenOption(L"Tagging\\M4aTagPadding"),
            .MultiTagHandling = ChosenOption(L"Tagging\\M4aMultiTagHandling")};
}

bool clDecoder_M4A::Open(STDecoderOpenRequest &request)
{
    // This is a comparison, not a test of one bit: a request for tags along with anything else
    // needs the audio set up. It must precede the base class's Open, since ReadHeader depends on
    // it.
    wantsOnlyTags_ = request.Flags == STDecoderOpenRequest::IDTags;
    const bool isOpen = clLossyDecoder::Open(request);
    // Only HandOverMP4 fills tags_, so a raw stream that was delegated leaves the request as the
    // base class made it.
    if (!IsDelegated() || isRaw_)
        return isOpen;
    // The other module decodes the audio, but can't read the tags of MP4 files.
    if (request.Flags & STDecoderOpenRequest::IDTags)
        request.TagData = tags_.ToRaw();
    // The rejected configuration is the more exact cause, so it is reported ahead of the general
    // message.
    if (!isOpen && isAACRejected_)
        Fail(L"Error reading AAC attributes, file corrupt?", "CreateDecoder");
    return isOpen || Fail(L"Unable to decode m4a file (no supported audio track found).");
}

bool clDecoder_M4A::ReadHeader()
{
    // One empty part is the state for raw AAC, which never calls SetParts. As it is also the last
    // part, EndPart cuts nothing, and the negative framesLeft_ that a seek leaves here has no
    // effect.
    parts_ = {{}};
    part_ = 0;
    isAACRejected_ = false;
    track_ = losslessTrack_ = nullptr;
    isRaw_ = IsRawAAC(input_);
    // The window offers only the option for m4a files.
    ignoreErrors_ = Option(L"CodecOptions\\m4aIgnoreErrors") != 0 ||
                    (isRaw_ && Option(L"CodecOptions\\aacIgnoreErrors") != 0);
    // For the tags of a raw file no packet has to be found or decoded, so such a request ends here
    // without packets_.
    return isRaw_ ? wantsOnlyTags_ || OpenRawAAC() : OpenMP4();
}

uint32_t clDecoder_M4A::Option(const wchar_t *settingsPath) const
{
    // Zero is the first choice of each list, so a decoder that ignores the settings stops at
    // errors and delivers 16 bit, unless float is wanted.
    return IgnoresSettings() ? 0 : ChosenOption(settingsPath);
}

bool clDecoder_M4A::OpenMP4()
{
    // The index of an MP4 file may follow the audio data, so a stream has to be complete before it
    // can be parsed.
    if (!input_.FetchWhole())
        return false;
    // The reader is needed even for a request for tags only, as ReadTags reads through it.
    reader_.emplace(input_);
    if (wantsOnlyTags_)
        return true;
    try {
        file_.Open(*reader_);
    } catch (const lib4pm::exception &error) {
        Fail(XStr::FromUTF8(error.what()), "Open");
        return Fail(L"Error opening tag reader.", "Open");
    }
    if (WillDecode())
        ReportFindings(ScanStructure(*reader_));
    // The first mp4a track with one of these object types is final: if it can't be opened, no
    // later track is tried. Apple Lossless is looked for only if there is no such track.
    constexpr uint32_t aacTypes[] = {0x40, 0x66, 0x67, 0x68};
    for (const mp4track &track : file_.Tracks)
        if (track.Codec == "mp4a"_box && std::ranges::find(aacTypes, track.ObjectType) != std::end(aacTypes))
            return OpenAACTrack(track);
    if (const mp4track *track = file_.FindTrackByCodec("alac"_box))
        return OpenLosslessTrack(*track);
    return HandOverMP4();
}

// A file with fragments does not state their number. Unless their index follows them, some may be missing
// where unknown data begin.
void clDecoder_M4A::ReportFindings(const FileStructure &structure) const
{
    const auto has = [&](uint32_t type) { return std::ranges::count(structure.Boxes, type, &Box::Type) > 0; };
    const bool mayLackFragments = has("moof"_box) && !has("mfra"_box);
    // With both moof and mfra boxes, or with neither, a finding is mere information. It counts as
    // damage only if fragments may be lost and the same text is among the obstacles.
    for (const XStr &finding : structure.Findings)
        if (mayLackFragments && std::ranges::count(structure.Obstacles, finding) > 0)
            ReportDamage(finding, "Open");
        else
            StdReportInfo(finding, report_, "Open");
}

bool clDecoder_M4A::HandOverMP4()
{
    // The tags are read before the audio is handed over. Open puts them into the request
    // afterwards.
    tags_ = ::ReadTags(*reader_, TagOptions(), report_);
    return DelegateTo(L"abc.mka") || Fail(L"Unable to decode m4a file (no supported audio track found).");
}

bool clDecoder_M4A::BeginPackets(std::unique_ptr<PacketSource> packets, FrameCodec codec,
                                 const XMem &configuration)
{
    // Two steps can throw here: opening the codec, and the constructor of PacketDecoder, which
    // decodes the first packet at once. In both cases packets_ stays empty.
    try {
        packets_.emplace(std::move(packets), OpenFrameDecoder(codec, configuration));
        return true;
    } catch (const std::runtime_error &error) {
        return Fail(XStr::FromUTF8(error.what()), "Open");
    }
}

// Returns how many packets shall be decoded. If errors are ignored, silence replaces missing packets, but
// only where audio follows: the output of a cut file ends where the file does.
uint64_t clDecoder_M4A::CountPackets(const mp4track &track)
{
    // Normally the stated count is kept, so that decoding runs into the gap and reports it. If a
    // track states 1000 packets and the file ends after 900, ignoring errors gives 900 and a
    // notice.
    if (!ignoreErrors_ || !WillDecode())
        return track.SampleCount;
    const uint64_t count = track.CountSamplesWithin(reader_->size());
    if (count < track.SampleCount)
        notices_.Add(IsCorrupt);
    return count;
}

bool clDecoder_M4A::OpenAACTrack(const mp4track &track)
{
    StdReportDebug(L"AAC Track Found", report_);
    // The decoder stays null for a track without configuration as well as for a rejected one. Only
    // the latter sets isAACRejected_, which selects the message in Open if the other module fails
    // too.
    std::unique_ptr<FrameDecoder> decoder;
    try {
        if (!track.Setup.empty())
            decoder = OpenFrameDecoder(FrameCodec::AAC, track.Setup);
    } catch (const std::runtime_error &error) {
        StdReportDebug(XStr::FromUTF8(error.what()), report_);
        isAACRejected_ = true;
    }
    // This is another codec of MPEG-4, such as ALS, or the track has no configuration.
    if (!decoder)
        return HandOverMP4();
    track_ = &track;
    // This is copied before the decoder is moved into packets_, because the handler below needs it
    // when the first packet can't be decoded and the decoder is gone.
    const FrameFormat claimed = decoder->Format();
    const uint64_t count = CountPackets(track);
    try {
        packets_.emplace(std::make_unique<TrackPackets>(track, count, *reader_), std::move(decoder));
    } catch (const std::runtime_error &error) {
        if (WillDecode()) {
            Fail(XStr::FromUTF8(error.what()), "Open");
            return Fail(L"Unable to decode m4a file (is corrupt or not supported audio type).");
        }
        // The caller wants only tags and properties, for which the header suffices.
        const auto rate =
            claimed.SampleRate > 0 ? static_cast<uint32_t>(claimed.SampleRate) : track.TimeScale;
        stream_.Format.SetPCM(static_cast<uint16_t>(std::max(claimed.Channels, 1)), rate, 16);
        stream_.Frames = ConvertTime(track.Duration, track.TimeScale, rate);
        stream_.BitRate = track.AverageBitRate();
        return true;
    }
    SetAACFormat(L"CodecOptions\\M4aDecodeTo");
    WarnIfPausing(track, packets_->PacketFrames());
    // Each packet counts as long as the first decoded one, so 100 packets of 1024 frames give
    // 102400. This is the limit to which SetParts cuts the ranges.
    const auto decoded = static_cast<int64_t>(count) * packets_->PacketFrames();
    const uint32_t rate = stream_.Format->nSamplesPerSec;
    // If the edit list leaves a single range, it is replaced by one that takes the codec's delay
    // into account. Several ranges are used as they are.
    auto ranges = file_.EditedRanges(track, rate);
    if (ranges.size() == 1)
        ranges[0] = file_.SubTrackRange(track, rate, packets_->Kind().Delay);
    SetParts(ranges, decoded);
    stream_.BitRate = track.AverageBitRate();
    return true;
}

// Recorders may leave out pauses, so that only the time stamps show them. The output is shorter then. Clocks
// of recorders and rounding cause smaller differences.
void clDecoder_M4A::WarnIfPausing(const mp4track &track, int64_t packetFrames)
{
    constexpr int64_t minPauseMs = 100;
    // A packet of 1024 frames at 44100 Hz lasts 23 ms, so the limit is 123 ms, or 5424 units of a
    // time scale of 44100. One longer sample is enough for the warning.
    const int64_t maxMs = packetFrames * 1000 / stream_.Format->nSamplesPerSec + minPauseMs;
    if (WillDecode() && track.HasLongerSample(static_cast<uint64_t>(maxMs) * track.TimeScale / 1000))
        WarnMissingAudio();
}

void clDecoder_M4A::SetAACFormat(const wchar_t *bitsSetting)
{
    constexpr SampleType types[] = {Int16, Int24, Int32};
    const uint32_t chosen = Option(bitsSetting);
    const FrameFormat format = packets_->Format();
    // A request for float overrides the setting, and a stored number beyond the list falls back to
    // 16 bit instead of reading past the array.
    SetFormat(format.Channels, format.SampleRate,
              WantsFloat()                ? Float32
              : chosen < std::size(types) ? types[chosen]
                                          : Int16);
    // A mask is stated only if it names exactly one speaker for each channel. For example 0x3F has
    // six bits, so it is used with six channels and left out with two.
    if (const uint32_t speakers = packets_->Kind().ChannelMask; std::popcount(speakers) == format.Channels)
        StateSpeakers(stream_.Format, speakers);
}

// Returns the message for a configuration that the decoder has rejected.
static const wchar_t *DescribeLosslessError(const XMem &configuration)
{
    constexpr size_t size = 24, bitsOffset = 5, channelsOffset = 9, maxChannels = 8, maxPacketBytes = 0x20000;
    if (configuration.size() >= size) {
        // Bits are rounded up to whole bytes, so 20 bits and two channels make 6 bytes. Zero must
        // be caught before the division below.
        const size_t frameBytes = (configuration[bitsOffset] + 7u) / 8 * configuration[channelsOffset];
        if (frameBytes == 0)
            return L"ALAC: Malformed stream specifications.";
        if (configuration[channelsOffset] > maxChannels)
            return L"ALAC: Unsupported channel configuration.";
        // Dividing the limit avoids an overflow that multiplying the stated length could cause.
        // With 6 bytes per frame, more than 21845 frames are too many.
        if (stream_reader_mem(configuration).ReadU32BE() > maxPacketBytes / frameBytes)
            return L"ALAC: Malformed frame length.";
    }
    return L"ALAC: ALAC decoder initialization failure.";
}

bool clDecoder_M4A::OpenLosslessTrack(const mp4track &track)
{
    StdReportDebug(L"ALAC Track Found", report_);
    // The configuration is preceded by the version and flags of its box.
    const XMem configuration(track.Setup.begin() + std::min<std::ptrdiff_t>(4, std::ssize(track.Setup)),
                             track.Setup.end());
    const uint64_t count = CountPackets(track);
    if (!BeginPackets(std::make_unique<TrackPackets>(track, count, *reader_), FrameCodec::AppleLossless,
                      configuration))
        return Fail(DescribeLosslessError(configuration), "Open");
    const FrameFormat format = packets_->Format();
    const auto channels = static_cast<uint16_t>(format.Channels);
    // Samples take whole bytes: 20 bits are delivered in 24, and the valid bits are stated
    // separately.
    stream_.Format.SetPCM(channels, format.SampleRate, (format.BitsPerSample + 7) / 8 * 8);
    if (format.BitsPerSample % 8)
        stream_.Format.SetValidBits(static_cast<uint16_t>(format.BitsPerSample));
    StateSpeakers(stream_.Format, LosslessSpeakers(channels));
    // In files that were joined, any packet may be shorter than the configuration states.
    const uint64_t maxPacketFrames = stream_reader_mem(configuration).ReadU32BE();
    // Both figures are upper limits here. Ten packets of at most 4096 frames hold no more than
    // 40960, and a duration of 40000 frames lowers that to 40000.
    const auto total = static_cast<int64_t>(
        std::min(ConvertTime(track.Duration, track.TimeScale, format.SampleRate), count * maxPacketFrames));
    // This must be set before SetParts, whose call of MoveTo uses the track's time stamps to find
    // the first packet.
    track_ = losslessTrack_ = &track;
    WarnIfPausing(track, static_cast<int64_t>(maxPacketFrames));
    SetParts(file_.EditedRanges(track, format.SampleRate), total);
    const Part &last = parts_.back();
    // Only a part that reaches the end depends on the inexact total. A part that ends earlier has
    // its length from the edit list.
    stream_.AreFramesEstimated = last.Start + last.Frames + 1 >= total;   // the stated times may be rounded
    stream_.BitRate = static_cast<int32_t>(stream_.Format->nAvgBytesPerSec * 8);
    return true;
}

// Needs packets_ and at least one range, as it ends by moving to the first part. With 10000
// decoded frames, a range of 2000 from 9000 is cut to 1000, and one that starts behind the end
// becomes empty.
void clDecoder_M4A::SetParts(const std::vector<std::pair<uint64_t, uint64_t>> &ranges, int64_t decodedFrames)
{
    parts_.clear();
    stream_.Frames = 0;
    for (const auto &[start, frames] : ranges) {
        const int64_t first = std::min<int64_t>(start, decodedFrames);
        parts_.push_back({first, std::min<int64_t>(frames, decodedFrames - first)});
        stream_.Frames += parts_.back().Frames;
    }
    MoveTo(0, 0);
}

XStrList clDecoder_M4A::ListFurtherContents() const
{
    if (isRaw_)
        return {};
    const auto count = [this](uint32_t type) {
        return std::ranges::count(file_.Tracks, type, &mp4track::MediaType);
    };
    XStrList contents;
    if (count("vide"_box) > 0)   // covers are tags, not tracks
        contents.Add(L"video");
    // One audio track is the decoded one, so only a second is worth a mention.
    if (count("soun"_box) > 1)
        contents.Add(L"further audio tracks");
    if (file_.Chapters.size() > 1)
        contents.Add(L"chapters");
    // ReadTags collects these codes, so the list is complete only after it has run.
    for (const XStr &code : unknownTexts_)
        contents.Add(L"tag '" + code + L"'");
    return contents;
}

bool clDecoder_M4A::OpenRawAAC()
{
    // Tags behind the audio are excluded so that they aren't taken for packets. Without seeking
    // the end is unknown, and reading goes on until the input ends.
    const int64_t end = input_.CanSeek() ? input_.GetSize() - SizeOfTagsAtEnd(input_) : INT64_MAX;
    if (auto file = std::make_unique<ADIFFile>(input_, end); file->ReadHeader()) {
        // The second pass starts over with the real end of the audio. It relies on CanSeek being
        // true once the whole file has been fetched, or the recursion would not end.
        if (!input_.CanSeek())   // the codec needs the whole file at once
            return input_.FetchWhole() && OpenRawAAC();
        rawHeader_ = L"ADIF";
        // The configuration is taken beforehand because the call gives the file away, and the
        // order in which arguments are evaluated is not fixed. The count is 1, since all of the
        // audio forms one packet.
        const XMem configuration = file->Configuration();
        return BeginRawAAC(std::move(file), configuration, 1);
    }
    rawHeader_ = L"ADTS";
    auto packets = std::make_unique<ADTSPackets>(input_, end);
    if (packets->IsEmpty())
        return Fail(L"Error reading first AAC frame.", "Create");
    if (!packets->FindFirst())
        return Fail(L"Unsupported AAC file type.", "Create");
    // Counting has to run through the file. For a stream the count is 0, which makes BeginRawAAC
    // leave length and bit rate unstated.
    const uint64_t count = input_.CanSeek() ? packets->CountAll() : 0;
    if (WillDecode() && input_.CanSeek() && packets->LacksStart())
        WarnMissingStart();
    if (WillDecode() && packets->IsTruncated())
        WarnTruncated();
    if (WillDecode() && packets->ChangesFormat())   // FFmpeg converts all of it to the format of its start
        return DelegateTo(L"abc.mka");
    return BeginRawAAC(std::move(packets), {}, count);
}

bool clDecoder_M4A::BeginRawAAC(std::unique_ptr<PacketSource> packets, const XMem &configuration,
                                uint64_t count)
{
    if (!BeginPackets(std::move(packets), FrameCodec::AAC, configuration))
        return Fail(L"Error decoding AAC, file is AAC?", "Create");
    SetAACFormat(L"CodecOptions\\aacDecodeTo");
    if (count == 0)
        return true;
    // For example 1500 packets of 1024 frames are 1536000 frames, or 32 seconds at 48000 Hz. A
    // file of 640000 bytes then has 160000 bits per second. Multiplying first keeps the precision,
    // and the check above prevents a division by zero.
    stream_.Frames = static_cast<int64_t>(count) * packets_->PacketFrames();
    stream_.BitRate =
        static_cast<int32_t>(input_.GetSize() * 8 * stream_.Format->nSamplesPerSec / stream_.Frames);
    return true;
}

bool clDecoder_M4A::Decode(STQxAudioBlock &block)
{
    // Small packets are combined: 1024 stereo frames of 16 bit take 4096 bytes, so 32 of them fill
    // a block. The last packet may exceed this size.
    constexpr size_t minBytes = 1 << 17;
    samples_.clear();
    while (samples_.size() < minBytes && !block.Last) {
        const PacketDecoder::Result result = packets_->Next(packet_);
        block.Last = result == PacketDecoder::Result::End;
        // After an accepted error the packet holds silence, which is appended like audio, so that
        // what follows keeps its time.
        if (!block.Last && result != PacketDecoder::Result::Audio && !AcceptPacketError(result))
            return false;
        if (!block.Last) {
            // The packet must be cut before it is appended, or frames from behind the part would
            // be played.
            EndPart();
            samples_.insert(samples_.end(), packet_.begin(), packet_.end());
        }
    }
    if (packets_->Format().IsFloat) {
        Deliver(reinterpret_cast<float *>(samples_.data()), samples_.size() / sizeof(float), block);
    } else {
        // The block only points to samples_, so its data last until the next call clears them.
        block.Data = samples_.data();
        block.Length = static_cast<uint32_t>(samples_.size());
    }
    return true;
}

// Returns whether decoding shall continue.
bool clDecoder_M4A::AcceptPacketError(PacketDecoder::Result result)
{
    // Among MP4 tracks, a codec that doesn't deliver float is taken to be Apple Lossless. A packet
    // that could not be read gets the general text for both codecs.
    const XStr text = isRaw_ ? L"Error aac audio file is corrupt."
                      : result == PacketDecoder::Result::Damaged && !packets_->Format().IsFloat
                          ? L"Error in ALAC data, file is corrupted."
                          : IsCorrupt;
    if (!ignoreErrors_)
        return Fail(text + AdviseToContinue(L"m4a"), "DecodeBlock");
    // Errors are collected and reported by CloseStream, not one by one while decoding.
    notices_.Add(text);
    return true;
}

bool clDecoder_M4A::Seek(int64_t frame)
{
    if (!input_.CanSeek())
        return false;
    // Positions count played frames only. With parts of 1000 and 500 frames, 1200 leads to frame
    // 200 of the second part, and 1000 to its start. A position behind the end stays in the last
    // part.
    size_t part = 0;
    for (; part + 1 < parts_.size() && frame >= parts_[part].Frames; ++part)
        frame -= parts_[part].Frames;
    MoveTo(part, frame);
    return true;
}

void clDecoder_M4A::MoveTo(size_t part, int64_t frame)
{
    part_ = part;
    framesLeft_ = parts_[part].Frames - frame;
    frame += parts_[part].Start;
    // Packets of Apple Lossless may differ in length, so the time stamps find the right one, but
    // only if their unit is one frame. Otherwise the position is computed from the length of the
    // first packet.
    if (!losslessTrack_ || losslessTrack_->TimeScale != stream_.Format->nSamplesPerSec) {
        packets_->MoveTo(frame);
    } else if (static_cast<uint64_t>(frame) >= losslessTrack_->EndTime()) {
        // This is the index behind the last packet, so nothing more is decoded.
        packets_->MoveTo(losslessTrack_->SampleCount, 0);
    } else {
        const auto [packet, frames] = losslessTrack_->SampleForTime(frame);
        packets_->MoveTo(packet, static_cast<int64_t>(frames));
    }
}

// Leaves out the frames of the packet that follow the current part. The last part ends with the stream.
void clDecoder_M4A::EndPart()
{
    if (part_ + 1 == parts_.size())
        return;
    const size_t frameBytes = packets_->Format().BlockBytes();
    const auto frames = static_cast<int64_t>(packet_.size() / frameBytes);
    // With 300 frames left, a packet of 1024 keeps 300 and the rest is dropped. A packet that ends
    // exactly with the part also moves on. The cut must come first, since MoveTo overwrites
    // framesLeft_.
    if (frames >= framesLeft_) {
        packet_.resize(static_cast<size_t>(framesLeft_) * frameBytes);
        MoveTo(part_ + 1, 0);
    } else {
        framesLeft_ -= frames;
    }
}

void clDecoder_M4A::CloseStream()
{
    notices_.ReportWithoutNumber(report_);
    // The packets of a track were given a reference to the reader, so they are destroyed before
    // it.
    packets_.reset();
    reader_.reset();
}

void clDecoder_M4A::ReadTags(NTag &tags, XStr &kinds)
{
    if (!isRaw_) {
        tags = ::ReadTags(*reader_, TagOptions(), report_, &unknownTexts_);
        kinds = tags.Tags.empty() ? L"" : L"Apple iTunes";
        return;
    }
    AddTagsAround(tags, kinds);
}

bool clDecoder_M4A::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    XMediaFile media;
    if (!media.Open(path))
        return Fail(FormatOpenFileError(path), "WriteIDTags");
    // The kind is determined anew from the file at this path, not from isRaw_, which belongs to
    // the opened input. For MP4 the tags are moved from, so they must not be used afterwards.
    if (!IsRawAAC(media))
        return MergeFileTags(path, std::move(tags), TagOptions(), report_, removed);
    return UpdateTags(path, tags, removed, NTag::KeepCDTOC | NTag::KeepAlbumArt | NTag::KeepID3Frames,
                      [&](XFile &file) {
                          ChangeRawAACTags(file, tags, removed);
                          return true;
                      });
}

bool clDecoder_M4A::RemoveTags(const XStr &path)
{
    XMediaFile media;
    if (!media.Open(path))
        return Fail(FormatOpenFileError(path), "DeleteATag");
    // The same test as in ChangeTags picks the method, so that both treat a file alike.
    if (!IsRawAAC(media))
        return ::DeleteATag(path, {}, TagOptions(), report_);
    return UpdateFile(path, "DeleteATag", [](XFile &file) {
        TagsAround(file).Remove();
        return true;
    });
}
