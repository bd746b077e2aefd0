/*
 * Decodes MPEG audio and reads and writes the tags around it. ReadHeader follows playlists, then
 * finds the first frame and derives the format and length from it, unless another decoder takes
 * the stream. PrepareToDecode connects mpeg_ to audio_, Decode draws blocks of samples from it,
 * and AcceptEnd finally judges whether the audio was complete. Packets bypass audio_: DecodePacket
 * feeds them to mpeg_ directly. Both ways share AcceptAudio for damage and TakeFormat for a format
 * that differs from the announced one.
 */
#include "formats/mp3/decoder.h"

#include "core/text/text_tools.h"
#include "formats/mp3/playlist_redirects.h"
#include "formats/mp3/properties.h"
#include "formats/mp3/tags.h"
#include "tags/common_names.h"
#include "tags/id3/frames.h"

#include <algorithm>
#include <stdexcept>

// The option in Describe and the calls of SetFormat share this key, so that the setting shown is
// the one that takes effect.
static constexpr wchar_t OutputSetting[] = L"CodecOptions\\Mp3DecodeTo";

const DecoderDescription &clDecoder_MP3::Describe() const
{
    // The tables are static since the description that is returned by reference refers to them
    // after the call.
    static constexpr FileType decodes[] = {
        {L".mp3", L"MPEG-1 Layer 3"}, {L".mp2", L"MPEG-1 Layer 2"}, {L".m2a", L"MPEG-1 Layer 2"},
        {L".mpga", L"MPEG Audio"},    {L".mpa", L"MPEG Audio"},     {L".mpx", L"MPEG X"},
        {L".mpg", L"MPEG"},           {L".mp1", L"MPEG-1 Layer 1"}, {L".mpeg", L"MPEG"}};
    // HandOverStream compares with this list too: a type that is added here is decoded by this
    // class and no longer offered to others.
    static constexpr const wchar_t *streams[] = {
        L"audio/mp1",  L"application/mp1",  L"audio/mp2",   L"application/mp2",
        L"audio/mp3",  L"application/mp3",  L"audio/x-mp3", L"application/x-mp3",
        L"audio/mpeg", L"application/mpeg", L"audio/mpeg3", L"application/mpeg3",
        L"audio/mpg",  L"application/mpg"};
    static constexpr ModuleOption tagOptions[] = {
        {L"Tag Creation",
         L"Tagging\\Mp3TagDefault",
         {L"Ape2 & ID3v1", L"Ape2", L"ID3v1", L"ID3v2", L"ID3v2 & ID3v1"},
         InitialTagCreation},
        {L"ID3v1 Version", L"Tagging\\Mp3ID3v1WriteV10", {L"v1.1", L"v1.0"}},
        {L"ID3v2 Version", L"Tagging\\Mp3ID3v2Version", {L"v2.3", L"v2.2", L"v2.21", L"v2.4"}},
        {L"ID3v2 Text Encoding",
         L"Tagging\\Mp3ID3v2UnicodeEncode",
         {L"ANSI", L"Unicode-16", L"Unicode-UTF8"},
         InitialID3v2Encoding},
        {L"ID3v2 Allow MM DD with Year", L"Tagging\\Mp3ID3v2AllowFullDate", {L"No", L"Yes"}},
        {L"ID3v2 Use Year/Date Frames", L"Tagging\\Mp3ID3v2WriteStrictYearDate", {L"No", L"Yes"}},
        {L"ID3v2 Map TPE2 to Orchestra", L"Tagging\\Mp3ID3v2TPE2Orchestra", {L"No", L"Yes"}},
        {L"ID3v2 Map TIT1 to Style", L"Tagging\\Mp3ID3v2TIT1Style", {L"No", L"Yes"}},
    };
    static constexpr ModuleOption options[] = {
        SampleTypeOption(OutputSetting),
        {L"Decode Errors",
         L"CodecOptions\\Mp3DecodeErrors",
         {L"Report as Information, continue to decode", L"Report as Error"}},
    };
    static constexpr DecoderDescription description = {
        .Description = L"mp3 Decoder",
        .Decodes = decodes,
        .StreamingDecodes = streams,
        .PropertyElements = L"Audio Quality\rChannel Coupling\rEncoder\rEncoder Settings\rMPEG Technical"
                            L"\rMPEG Version\rSample Count\rGapless\rID Tag\rContains",
        .DefaultPropertyElements = L"Audio Quality\rEncoder\rEncoder Settings\rContains",
        .IDTagOptions = tagOptions,
        .Options = options,
    };
    return description;
}

bool clDecoder_MP3::Open(STDecoderOpenRequest &request)
{
    if (!clLossyDecoder::Open(request))
        return false;
    // ReadHeader hands a stream over before it fills info_, so a delegated stream has no LAME
    // values to add. The raw tags are rebuilt only if a gain was added.
    if (!IsDelegated() && (request.Flags & STDecoderOpenRequest::IDTags) && AddLameGains())
        request.TagData = tags_.ToRaw();
    return true;
}

// Gains are in tenths of a decibel, so -32 means -3.2 dB. Only positive values need a sign added,
// as negative ones bring their own.
static XStr FormatGain(int32_t tenths)
{
    return (tenths > 0 ? L"+" : L"") + XStr::FromDouble(tenths / 10.0, 2, true) + L" dB";
}

// Uses the gains that LAME wrote into the info frame if the tags have none.
bool clDecoder_MP3::AddLameGains()
{
    const size_t before = tags_.Tags.size();
    const auto add = [this](const wchar_t *name, int32_t gain) {
        // A gain of 0 counts as not stated, and a value from the tags takes precedence over that
        // of LAME.
        if (gain != 0 && !tags_.Contains(name))
            tags_.Add(name, FormatGain(gain));
    };
    if (const auto &lame = info_.Info.LameValues) {
        add(L"replaygain_track_gain", lame->TrackGain);
        add(L"replaygain_album_gain", lame->AlbumGain);
    }
    return tags_.Tags.size() > before;
}

// The stream that a playlist names may have another format.
bool clDecoder_MP3::HandOverStream()
{
    const XStr type = input_.ContentType();
    const auto isType = [&type](const wchar_t *other) { return type.Equals(other, true); };
    // If the type is foreign but DelegateTo does not succeed, the result is false and ReadHeader
    // goes on to search for MPEG frames.
    return std::ranges::none_of(Describe().StreamingDecodes, isType) && DelegateTo(type, true);
}

void clDecoder_MP3::ReadStreamTag()
{
    // The size comes from the stream itself, so a limit of 33554432 bytes keeps a damaged header
    // from demanding a huge buffer. A larger tag is ignored, and one that can't be read completely
    // is dropped as a whole.
    constexpr size_t maxSize = 32 << 20;
    uint8_t header[10];
    const size_t size = input_.ReadAt(0, header, sizeof header) ? id3parser::tagSize(header) : 0;
    streamTag_.resize(size <= maxSize ? size : 0);
    if (!input_.ReadAt(0, streamTag_.data(), streamTag_.size()))
        streamTag_.clear();
}

bool clDecoder_MP3::ReadHeader()
{
    switch (FollowPlaylists(input_, report_)) {
    case PlaylistOutcome::Failed:
        return false;
    case PlaylistOutcome::Segmented:
        return DelegateTo(L"application/vnd.apple.mpegurl", true) ||
               Fail(L"Unsupported file format.", "Open");
    // Only a stream reached through a playlist may go to another decoder by its type. A file that
    // was opened directly is always searched for MPEG frames.
    case PlaylistOutcome::Followed:
        if (HandOverStream())
            return true;
        break;
    case PlaylistOutcome::NoPlaylist:
        break;
    }
    // The tag has to be copied before FindAudio moves on, since a live stream can't return to its
    // start. ReadTags parses the copy.
    if (!input_.CanSeek())
        ReadStreamTag();
    audio_.emplace(input_);
    MPEGFrameHeader first;
    if (!audio_->FindAudio(first))
        return Fail(L"Error valid mp3 frame not found.", "Init");
    StdReportDebug(L"mpeg data stream begins at byte position: " + XStr::FromInt64(audio_->Begin()), report_);
    info_ = MPEGStreamInfo(input_, *audio_, first);
    SetFormat(first.Channels(), first.SampleRate, ChooseSampleType(OutputSetting));
    stream_.BitRate = info_.BitRate;
    stream_.Frames = info_.Samples;
    // So far the length rests on what the start of the audio tells. The frames are counted in
    // AcceptEnd, and only if the input can seek.
    stream_.AreFramesEstimated = true;
    return true;
}

void clDecoder_MP3::ReadTags(NTag &tags, XStr &kinds)
{
    id3Overrides_ = WithMP3Settings(id3Overrides_);
    // Where seeking is possible, the tags are read from the file itself. A live stream offers just
    // the one that ReadStreamTag kept.
    if (input_.CanSeek()) {
        AddTagsAround(tags, kinds);
        return AddTagsOfWaveFile(tags);
    }
    TagID3v2 id3v2;
    id3Overrides_.Apply(id3v2);
    id3v2.ReadFrom(streamTag_, tags, true);
    kinds = tags.TakeValue(L"TagVersion");
}

// Some files are Wave files in spite of their extension.
void clDecoder_MP3::AddTagsOfWaveFile(NTag &tags)
{
    clQxDecoder wave;
    char signature[4];
    // The checks go from cheap to costly: a decoder is loaded only for a local file that begins
    // with "RIFF". The name "abc.wav" merely selects that decoder by its extension; the tags are
    // read from the source of input_.
    if (input_.IsRemote() || !input_.ReadAt(0, signature, sizeof signature) ||
        std::string_view(signature, sizeof signature) != "RIFF" || !LoadDecoderForFile(L"abc.wav", wave, {}))
        return;
    if (std::optional<NTag> found = wave.ReadTags(input_.Source()))   // nothing if only the header is left
        AddReadTag(tags, *found);
}

void clDecoder_MP3::FillProperties(NTag &properties)
{
    AddMPEGProperties(info_, FormatCount(RangeFrames()), properties);
    AddCommonProperties(properties, info_.IsGapless);
}

void clDecoder_MP3::FillAudioInfo(STQxAudioInfo &info)
{
    clDecoder::FillAudioInfo(info);
    // Replaces the value set by the base class, so it has to follow that call. The size of a live
    // stream is unknown and given as 0.
    info.FileSize = input_.CanSeek() ? audio_->Size() : 0;
}

bool clDecoder_MP3::PrepareToDecode()
{
    damageReported_ = false;
    if (GetsPackets()) {
        SetFormat(2, 44100, ChooseSampleType(OutputSetting));   // until the first frame is decoded
    } else {
        // An info frame is always the first one.
        if (info_.Info.Kind == MPEGInfoFrame::None && input_.CanSeek() && audio_->LacksStart(info_.First))
            WarnMissingStart();
        if (info_.Info.HasWrongBit)
            ReportDamage(L"Warning: the file's header is damaged, so that its length may be wrong.", "Open");
        if (input_.CanSeek() && audio_->HasDamagedTag())
            ReportDamage(L"Error reading ID3v2 tag.", "ReadIDTags");
        if (input_.CanSeek())
            audio_->LeaveOutEndWithoutAudio();
        // Decoding has to start at the beginning of the audio, wherever the checks above left the
        // position.
        audio_->Seek(0);
    }
    // Without an input, mpeg_ gets its data through Feed, which DecodePacket calls.
    if (!mpeg_.Open(GetsPackets() ? nullptr : &*audio_))
        return Fail(L"Error Initializing mpg123.", "Init");
    TakeFormat();
    return true;
}

// An info frame, or a frame that is left over from other audio, may have another format than the music.
void clDecoder_MP3::TakeFormat()
{
    // Before mpeg_ knows a format, its rate and channels must not replace those in stream_. If
    // both agree, the format is left alone.
    if (mpeg_.HasFormat() &&
        (mpeg_.Rate() != stream_.Format->nSamplesPerSec || mpeg_.Channels() != stream_.Format->nChannels))
        SetFormat(mpeg_.Channels(), mpeg_.Rate(), ChooseSampleType(OutputSetting));
}

bool clDecoder_MP3::AcceptAudio(bool isDamaged)
{
    // The order matters: intact audio passes at once, and so does further damage after
    // damageReported_ has been set. PrepareToDecode clears that flag for each new run.
    return !isDamaged || damageReported_ ||
           AcceptDamage(L"Error decoding mp3 data stream, is corrupt?", "FillMp3Buffer",
                        ChosenOption(L"CodecOptions\\Mp3DecodeErrors"));
}

// Some programs write other data after the audio. That is accepted, unless the data replace a part of it.
// Encoders that store wrong checksums do so in all frames.
bool clDecoder_MP3::AcceptEnd()
{
    MPEGInput::Frames frames;
    if (input_.CanSeek())
        frames = audio_->CountFrames(info_.First);
    if (frames.HasLostTag)
        ReportDamage(
            L"Warning: the tags at the end of this file can't be read, since other data follow them.",
            "ReadIDTags");
    if (frames.ChangesFormat)
        WarnFormatChange();
    const bool isShort = LacksFrames(frames.Count);
    // If the file states its number of frames, only a shortage counts as lost audio. Otherwise an
    // unknown end has to serve as the sign, and in a live stream other data are enough.
    const bool replacesAudio = info_.Info.FrameCount ? isShort : frames.HasUnknownEnd || !input_.CanSeek();
    // Of 1000 frames, 1 to 499 wrong checksums count as damage. From 500 on they are put down to
    // the encoder.
    const bool hasWrongCRCs = frames.WrongCRCs > 0 && frames.WrongCRCs < frames.Count / 2;
    bool isDamaged = mpeg_.WasDamaged() || frames.HasGap || hasWrongCRCs;
    // A shortage counts as truncation only if no other data were found. With such data, the frames
    // may have been overwritten, which is handled below as damage.
    if (frames.IsLastTruncated || (isShort && !mpeg_.FoundOtherData())) {
        WarnTruncated();
        return AcceptAudio(isDamaged);
    }
    if (mpeg_.FoundOtherData() || frames.HasUnknownEnd)
        isDamaged |= replacesAudio;
    // The checksum over the audio is compared last, and only if nothing else was found to be
    // wrong.
    if (!isDamaged && !HasIntactFrames())
        return AcceptDamage(L"Warning: the audio does not match its checksum.", "FillMp3Buffer",
                            ChosenOption(L"CodecOptions\\Mp3DecodeErrors"));
    return AcceptAudio(isDamaged);
}

// Whether there are fewer frames than the file states.
bool clDecoder_MP3::LacksFrames(int64_t count) const
{
    const std::optional<uint32_t> stated = info_.Info.FrameCount;
    if (!stated)
        return false;
    // A live stream can't be counted, so the position is compared with the expected length
    // instead. Five frames of tolerance are 5760 samples at 1152 samples per frame.
    return input_.CanSeek() ? count < *stated   // some encoders also count the info frame
                            : info_.Samples - mpeg_.Position() > 5 * info_.First.Samples;
}

// LAME and FFmpeg store a checksum of all frames. Programs that change the volume leave it as it was.
bool clDecoder_MP3::HasIntactFrames()
{
    const auto &lame = info_.Info.LameValues;
    // Each condition before the last names a case in which the checksum is absent, out of reach or
    // no longer applicable, and the audio then counts as intact. The mp3gain tags reveal that the
    // frames were changed after encoding. The comparison itself comes last, so that it runs only
    // if none of these cases applies.
    return !lame || lame->MusicCRC == 0 || !input_.CanSeek() || input_.IsRemote() || FirstFrame() > 0 ||
           lame->MusicLength <= info_.First.Length || tags_.Contains(L"mp3gain_minmax") ||
           tags_.Contains(L"mp3gain_undo") ||
           audio_->MatchesCRC(lame->MusicCRC, info_.First.Length, lame->MusicLength);
}

bool clDecoder_MP3::Decode(STQxAudioBlock &block)
{
    constexpr size_t milliseconds = 500;
    // At 44100 Hz in stereo this is 22050 * 2 = 44100 values. The division comes before the
    // channels are multiplied in, so that the buffer holds whole frames at odd rates too: 11025 Hz
    // gives 5512 * 2.
    samples_.resize(stream_.Format->nSamplesPerSec * milliseconds / 1000 * stream_.Format->nChannels);
    const size_t count = mpeg_.Read(samples_.data(), samples_.size());
    block.Last = mpeg_.IsAtEnd();
    // The last block is judged by AcceptEnd, which includes the check for damage that other blocks
    // get here.
    if (!(block.Last ? AcceptEnd() : AcceptAudio(mpeg_.WasDamaged())))
        return false;
    if (audio_->HasFailed())
        return Fail(L"Error reading from file.", "FeedDataInMPG123");
    Deliver(samples_.data(), count, block);
    // The displayed rate follows the audio if it varies. A rate of 0 leaves the previous one in
    // place.
    if (const int32_t rate = mpeg_.BitRate())
        stream_.BitRate = rate;
    return true;
}

bool clDecoder_MP3::Seek(int64_t frame)
{
    return mpeg_.Seek(frame);
}

bool clDecoder_MP3::DecodePacket(STQxAudioBlock &block)
{
    constexpr size_t step = 1 << 16;
    if (block.Length && !mpeg_.Feed({block.Data, block.Length}))
        return Fail(L"Error allocating memory.", "FeedDataInMPG123");
    size_t count = 0;
    // Reads until a step is not filled. If 150000 values are waiting, the reads return 65536,
    // 65536 and 18928, and the last one ends the loop. Exactly 65536 values need a second read,
    // which returns 0.
    for (size_t read = step; read == step; count += read) {
        samples_.resize(count + step);
        read = mpeg_.Read(samples_.data() + count, step);
    }
    if (!AcceptAudio(mpeg_.WasDamaged()))
        return false;
    // The real format is known only after decoding, and it has to be set before the samples are
    // delivered.
    TakeFormat();
    Deliver(samples_.data(), count, block);
    return true;
}

void clDecoder_MP3::CloseStream()
{
    // mpeg_ was opened with a pointer to the object in audio_, so it is closed before that object
    // goes away.
    mpeg_.Close();
    audio_.reset();
}

// Files of other formats are sometimes named ".mp3", as are web pages and failed downloads, which are empty.
// They would become unreadable with an ID3v2 tag before their signature.
static bool IsOtherFormat(XFile &file)
{
    char bytes[4096];
    // Each call overwrites the same buffer, so a result is valid only until the next call. Near
    // the end of a file fewer bytes are returned; an offset behind the end throws.
    const auto read = [&](int64_t offset) {
        const int64_t size = std::min(file.GetSize() - offset, int64_t{sizeof bytes});
        if (size < 0 || !file.ReadAt(offset, bytes, size))
            throw std::runtime_error("Error reading data from file.");
        return std::string_view(bytes, size);
    };
    // A recorded stream may begin with text.
    if (IsPlainText(read(std::max<int64_t>(0, file.GetSize() - std::ssize(bytes)))) && IsPlainText(read(0)))
        return true;
    // In MP4 files "ftyp" follows a size of four bytes, hence the eight bytes. The other
    // signatures stand at the very start.
    const std::string_view head = read(0).substr(0, 8);
    constexpr std::string_view signatures[] = {
        "RIFF", "RF64", "FORM", "OggS", "fLaC", "caff", "wvpk", "\x1A\x45\xDF\xA3", "\x30\x26\xB2\x75"};
    return head.ends_with("ftyp") || std::ranges::count(signatures, head.substr(0, 4)) > 0;
}

bool clDecoder_MP3::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    return UpdateTags(
        path, tags, removed, NTag::KeepCDTOC | NTag::KeepAlbumArt | NTag::KeepCRC | NTag::KeepID3Frames,
        [&](XFile &file) {
            // The check applies only if there are tags to write. With an empty set, tags can still
            // be taken off a file of another format.
            if (!tags.Tags.empty() && IsOtherFormat(file))
                return Fail(L"The file '" + path + L"' is no MP3 file. Its tags were left as they are.",
                            "WriteIDTags");
            MP3Tags(file, id3Overrides_).Change(tags, removed);
            return true;
        });
}

bool clDecoder_MP3::RemoveTags(const XStr &path)
{
    // Unlike ChangeTags, this does not ask for the format, so tags that were put on a foreign file
    // can be removed.
    return UpdateFile(path, "DeleteATag", [this](XFile &file) {
        MP3Tags(file, id3Overrides_).Remove();
        return true;
    });
}
