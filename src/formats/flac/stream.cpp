/*
 * Drives the FLAC library through its callbacks, turning blocks into interleaved samples while
 * watching for gaps, lost pages and wrong headers. Open or OpenNextLink reads the metadata,
 * DecodeBlock then adds samples to a buffer that TakeSamples empties, and Close judges the whole
 * stream. The callbacks can't return an error text, so they leave their findings in members such
 * as readFailed_ and damaged_, which the calling method checks afterwards. Positions given to the
 * library count from the start of the link, while offset_ counts from the start of the input.
 */
#include "formats/flac/stream.h"

#include "audio/sample_types.h"
#include "audio/speaker_layout.h"
#include "engine/bases/trailing_audio.h"
#include "engine/chunk_contents.h"
#include "formats/flac/channel_mask.h"
#include "formats/ogg/input.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <utility>

#include <strings.h>

static constexpr wchar_t LostPage[] = L"missing or damaged Ogg page";

bool FlacStream::Open(const OggLink &link, bool isOgg, bool withTags)
{
    link_ = link;
    // A live Ogg stream is decoded from where it is. Native FLAC only has a header at its start, so opening
    // it fails if that has passed.
    const bool mustSeek = link.Start != input_.Tell() && (input_.CanSeek() || !isOgg);
    if (mustSeek && !input_.Seek(link.Start))
        return Fail(L"Error reading metadata");
    // Whether pages_ is set tells all later steps if the stream is Ogg or native.
    pages_.reset();
    if (isOgg)
        pages_.emplace(input_);
    // The library reports only the stream info unless asked for more, and it must be asked before
    // init. The lists are emptied because metadata_callback appends to them.
    if (withTags) {
        Comments = {};
        AreCommentsDamaged = false;
        Pictures.clear();
        HasCueSheet = HasLinkedPicture = false;
        OriginalContents.Clear();
        set_metadata_respond(FLAC__METADATA_TYPE_VORBIS_COMMENT);
        set_metadata_respond(FLAC__METADATA_TYPE_PICTURE);
        set_metadata_respond(FLAC__METADATA_TYPE_CUESHEET);
        for (const char *const format : {"riff", "aiff", "w64 "})
            set_metadata_respond_application(reinterpret_cast<const FLAC__byte *>(format));
    }
    return ReadMetadata();
}

// Needs pages_, which SkipToNextLink has checked before it returns true.
bool FlacStream::OpenNextLink()
{
    pages_->BeginNext();
    return ReadMetadata();
}

bool FlacStream::ReadMetadata()
{
    offset_ = link_.Start;
    readFailed_ = damaged_ = isLengthWrong_ = false;
    decodesFromStart_ = true;
    decoded_ = 0;
    expectedFrame_.reset();
    isStartMissing_ = false;
    Info = {};
    // The library's finish sets its options back to their defaults, so this is repeated for each
    // stream, and before init.
    set_md5_checking(true);
    if ((pages_ ? init_ogg() : init()) != FLAC__STREAM_DECODER_INIT_STATUS_OK)
        return Fail(pages_ ? L"Error initializing Ogg-FLAC" : L"Error initializing FLAC");
    if (!process_until_end_of_metadata() || readFailed_)
        return Fail(L"Error reading metadata");
    // Info was cleared above, so zeros here also show that no stream info has arrived.
    return (Info.channels && Info.sample_rate && Info.bits_per_sample) ||
           Fail(L"Error This FLAC File is Corrupt");
}

// Calls the library until write_callback has added bytes. A call can succeed without any, for
// instance when the library has only searched for the next block, so the number of attempts is
// limited. At the end it returns true even if nothing was added.
bool FlacStream::DecodeBlock()
{
    constexpr int maxAttempts = 100;
    const size_t before = pending_;
    for (int attempt = 0; attempt < maxAttempts; ++attempt) {
        hasWrittenBlock_ = false;
        const bool processed = process_single();
        if (readFailed_)
            return Fail(L"Unable to read from File '" + input_.Source() + L"'");
        // Whoever set damaged_ has already reported the reason.
        if (damaged_)
            return false;
        // The count of samples says that this is the end, yet another block follows. With a total
        // of 0, which means unknown, IsAtEnd relies on the library's state alone and decoding goes
        // on.
        if (Info.total_samples && IsAtEnd() && IsFollowedByBlock()) {
            Info.total_samples = 0;   // the header is wrong
            isLengthWrong_ = true;
        }
        if (pending_ > before || IsAtEnd())
            return true;
        if (!processed)
            break;
    }
    return Fail(L"FLAC file corrupted? not supplying audio data");
}

// The members are set before the library is called, since seek_absolute itself delivers the first
// block through write_callback, which adds to decoded_ and compares with expectedFrame_. A target
// at or after a known end is accepted without a call.
bool FlacStream::Seek(uint64_t frame)
{
    decodesFromStart_ = false;
    decoded_ = frame;
    expectedFrame_.reset();
    return IsAtEnd() || (seek_absolute(frame) && !readFailed_);
}

bool FlacStream::IsAtEnd() const
{
    return (Info.total_samples && decoded_ >= Info.total_samples) ||
           get_state() == FLAC__STREAM_DECODER_END_OF_STREAM;
}

std::string FlacStream::PeekAfterBlock()
{
    // The four bytes are enough for either a block's sync code or the marker of another file. An
    // empty result makes both comparisons fail.
    std::string next(4, 0);
    FLAC__uint64 position;   // unknown in Ogg files
    const bool isRead = !pages_ && input_.CanSeek() && get_decode_position(&position) &&
                        input_.ReadAt(link_.Start + static_cast<int64_t>(position), next.data(), next.size());
    return isRead ? next : std::string();
}

bool FlacStream::IsFollowedByBlock()
{
    const std::string next = PeekAfterBlock();
    // These are the sync codes of blocks with fixed and with variable size.
    return next.starts_with("\xFF\xF8") || next.starts_with("\xFF\xF9");
}

// In local Ogg files, FindOggLinks has found all audio.
bool FlacStream::IsFollowedByFile()
{
    return pages_ ? input_.CanSeek() && input_.IsRemote() && HasOggPage(input_, offset_, link_.End)
                  : PeekAfterBlock() == "fLaC";
}

bool FlacStream::HasMD5() const
{
    // An encoder that has not computed the sum leaves it all zero.
    return std::ranges::any_of(Info.md5sum, [](FLAC__byte byte) { return byte != 0; });
}

bool FlacStream::Close()
{
    // The sum and the count cover the whole audio, so they prove something only if it was decoded
    // from its first block to its end. This state, and the look at what follows, must come before
    // finish, which resets the decoder.
    const bool isChecked = decodesFromStart_ && IsAtEnd();
    if (isChecked && IsFollowedByFile())
        WarnAudioAfterEnd(report_);
    // INT64_MAX stands for no lost page. One that is still noted here had no block after it, so
    // write_callback could not report it.
    const bool isEndLost = isChecked && pages_ && pages_->FirstLostFrame() != INT64_MAX;
    if (isEndLost)
        ReportDamage(LostPage);
    if (isChecked && isLengthWrong_ && !HasMD5())
        StdReportDamage(L"Warning: the file is longer than it says, and has no checksum of the whole audio.",
                        report_);
    // The result is false only if there is a sum and it differs. A file without one passes, which
    // is why the count is compared below: with a stated 44100 and 44000 decoded, the second
    // message appears.
    const bool isIntact = finish();
    decodesFromStart_ = false;
    XStr problem;
    if (isChecked && !isIntact)
        problem = L"MD5 did not match decoded data, file is corrupt.";
    else if (isChecked && !HasMD5() && Info.total_samples && Info.total_samples != decoded_)
        problem = L"indicated sample count does not match decoded sample count, possible file corruption";
    if (problem.IsEmpty())
        return !isEndLost || IgnoreErrors;
    if (!problem.EndsWith(L"."))
        problem += L".";
    if (!IgnoreErrors)
        return Fail(problem + AdviseToContinue(L"FLAC"));
    StdReportDamage(problem, report_);
    return true;
}

XWaveFormat FlacStream::Format() const
{
    XWaveFormat format(static_cast<uint16_t>(Info.channels), Info.sample_rate, 0);
    format.SetValidBits(static_cast<uint16_t>(Info.bits_per_sample));
    // A mask of 0 leaves the format plain, and the speakers are then the default ones for the
    // number of channels.
    const uint32_t mask = ReadChannelMask(Comments, Info.channels);
    if (mask)
        format.MakeExtensible();
    StateSpeakers(format, mask ? mask : DefaultChannelMask(format->nChannels));
    return format;
}

std::span<uint8_t> FlacStream::TakeSamples()
{
    // Only the count is reset. The buffer keeps its memory, and the next block overwrites these
    // samples from the beginning.
    return {samples_.data(), std::exchange(pending_, 0)};
}

// Returns false so that callers can report and leave in one statement.
bool FlacStream::Fail(std::wstring_view message) const
{
    StdReportError(message, report_);
    return false;
}

FLAC__StreamDecoderReadStatus FlacStream::read_callback(FLAC__byte *buffer, size_t *bytes)
{
    // Stops a native stream at the end of its link, so that the library doesn't read into whatever
    // follows. For Ogg, the page reader decides where to stop.
    const int64_t remaining = std::max<int64_t>(link_.End - offset_, 0);
    if (pages_) {
        *bytes = pages_->Read(buffer, *bytes);
        readFailed_ = pages_->Failed();
    } else {
        *bytes = input_.Read(buffer, std::min<size_t>(*bytes, remaining), XMediaFile::Where::Current,
                             &readFailed_);
    }
    offset_ += static_cast<int64_t>(*bytes);
    if (readFailed_)
        return FLAC__STREAM_DECODER_READ_STATUS_ABORT;
    // Zero bytes without a failure mean the end.
    return *bytes ? FLAC__STREAM_DECODER_READ_STATUS_CONTINUE
                  : FLAC__STREAM_DECODER_READ_STATUS_END_OF_STREAM;
}

FLAC__StreamDecoderSeekStatus FlacStream::seek_callback(FLAC__uint64 offset)
{
    if (!input_.CanSeek())
        return FLAC__STREAM_DECODER_SEEK_STATUS_UNSUPPORTED;
    // The reverse of tell_callback: with a link at 4096, offset 904 is byte 5000 of the input.
    offset_ = link_.Start + static_cast<int64_t>(offset);
    readFailed_ = !input_.Seek(offset_);
    // The old reader's state belongs to the old position, so a new one is made, which is told
    // whether it starts in the middle of the link.
    if (pages_)
        pages_.emplace(input_, offset_ > link_.Start);
    return readFailed_ ? FLAC__STREAM_DECODER_SEEK_STATUS_ERROR : FLAC__STREAM_DECODER_SEEK_STATUS_OK;
}

FLAC__StreamDecoderTellStatus FlacStream::tell_callback(FLAC__uint64 *offset)
{
    *offset = static_cast<FLAC__uint64>(offset_ - link_.Start);
    return FLAC__STREAM_DECODER_TELL_STATUS_OK;
}

FLAC__StreamDecoderLengthStatus FlacStream::length_callback(FLAC__uint64 *length)
{
    *length = static_cast<FLAC__uint64>(link_.End - link_.Start);
    return input_.CanSeek() ? FLAC__STREAM_DECODER_LENGTH_STATUS_OK
                            : FLAC__STREAM_DECODER_LENGTH_STATUS_UNSUPPORTED;
}

// Samples of 12 or 20 bits fill the upper bits of 16 or 24, as in a WAVE file.
template <class Type>
static void Interleave(const FLAC__int32 *const *channels, const FLAC__FrameHeader &frame, uint8_t *samples)
{
    const size_t step = frame.channels * SampleBytes<Type>;
    // Moves the top bit of the sample to bit 31. At 12 bits the shift is 20, so 0x7FF becomes
    // 0x7FF00000, whose upper 16 bits are 0x7FF0.
    const int shift = 32 - static_cast<int>(frame.bits_per_sample);
    for (size_t channel = 0; channel < frame.channels; ++channel) {
        // Each channel is written in one pass that steps over the others. In 16-bit stereo the
        // second one starts at byte 2 and advances by 4.
        uint8_t *to = samples + channel * SampleBytes<Type>;
        for (size_t i = 0; i < frame.blocksize; ++i, to += step)
            Type::Store(to, channels[channel][i] << shift);
    }
}

FLAC__StreamDecoderWriteStatus FlacStream::write_callback(const FLAC__Frame *frame,
                                                          const FLAC__int32 *const *channels)
{
    const FLAC__FrameHeader &header = frame->header;
    // Format and the layout of the buffer rest on Info, so blocks of another kind can't be
    // appended.
    if (header.channels != Info.channels || header.bits_per_sample != Info.bits_per_sample ||
        header.sample_rate != Info.sample_rate) {
        damaged_ = true;
        Fail(L"Audio format changed in mid-file.");
    }
    // The first block at or after the lost place reports it. Forgetting it then keeps later blocks
    // from reporting the same page.
    if (pages_ && static_cast<int64_t>(header.number.sample_number) >= pages_->FirstLostFrame()) {
        pages_->ForgetLostFrame();
        ReportDamage(LostPage);
    }
    CheckForMissingFrames(header);
    if (damaged_)
        return FLAC__STREAM_DECODER_WRITE_STATUS_ABORT;
    // Rounds up to whole bytes: 12 bits take 2 and 20 bits take 3.
    const uint32_t sampleBytes = (header.bits_per_sample + 7) / 8;
    const size_t size = size_t{header.blocksize} * header.channels * sampleBytes;
    // The library can write two blocks in one call, so a block goes after those still pending. The
    // buffer only grows.
    if (samples_.size() < pending_ + size)
        samples_.resize(pending_ + size);
    WithSampleType(sampleBytes * 8, false, [&]<class Type> {
        // FLAC samples are integers; this keeps Interleave from being compiled for float types.
        if constexpr (!IsFloatSample<Type>)
            Interleave<Type>(channels, header, &samples_[pending_]);
    });
    pending_ += size;
    decoded_ += header.blocksize;
    return FLAC__STREAM_DECODER_WRITE_STATUS_CONTINUE;
}

// The library fills a short gap with silence; it then writes two blocks in one call. It skips a longer gap,
// after which the next block begins later than expected.
void FlacStream::CheckForMissingFrames(const FLAC__FrameHeader &header)
{
    // The library has already turned block numbers into sample numbers. If a block of 4096 began
    // at 4096, the next is expected at 8192, and one at 12288 shows a gap. The first block after
    // opening or seeking has nothing to be compared with.
    const uint64_t firstFrame = header.number.sample_number;
    if (!expectedFrame_)
        isStartMissing_ = decodesFromStart_ && firstFrame > 0;
    else if (!damaged_ && (hasWrittenBlock_ || firstFrame > *expectedFrame_))
        ReportDamage(L"missing frames");
    // Also set after a gap, so that each gap is reported once when errors are ignored.
    expectedFrame_ = firstFrame + header.blocksize;
    hasWrittenBlock_ = true;
}

// The library owns the metadata and frees it after the call, so whatever is needed is copied.
void FlacStream::metadata_callback(const FLAC__StreamMetadata *metadata)
{
    const auto text = [](const FLAC__StreamMetadata_VorbisComment_Entry &entry) {
        return std::string(reinterpret_cast<const char *>(entry.entry), entry.length);
    };
    if (metadata->type == FLAC__METADATA_TYPE_STREAMINFO) {
        Info = metadata->data.stream_info;
    } else if (metadata->type == FLAC__METADATA_TYPE_VORBIS_COMMENT) {
        const FLAC__StreamMetadata_VorbisComment &comments = metadata->data.vorbis_comment;
        Comments.Vendor = text(comments.vendor_string);
        for (const auto &entry : std::span(comments.comments, comments.num_comments))
            Comments.List.push_back(text(entry));
        // The library skips the rest of a damaged block without an error.
        XMem read;
        // Writes the comments again to compare sizes. A vendor of 10 bytes and one comment of 12
        // give 4 + 10 + 4 + 4 + 12 = 34 bytes; a longer block held something that was skipped.
        Comments.AppendTo(read);
        AreCommentsDamaged = read.size() != metadata->length;
    } else if (metadata->type == FLAC__METADATA_TYPE_PICTURE) {
        const FLAC__StreamMetadata_Picture &from = metadata->data.picture;
        if (std::string_view(from.mime_type) == "-->") {   // the data is an address
            HasLinkedPicture = true;
            return;
        }
        PictureBlock picture;
        picture.Type = from.type;
        picture.Description = DecodeTagText(reinterpret_cast<const char *>(from.description));
        picture.Data.assign(from.data, from.data + from.data_length);
        Pictures.push_back(std::move(picture));
    } else if (metadata->type == FLAC__METADATA_TYPE_CUESHEET) {
        HasCueSheet = metadata->data.cue_sheet.num_tracks > 2;   // the last one only marks the end
    } else if (metadata->type == FLAC__METADATA_TYPE_APPLICATION) {
        AddOriginalContents(metadata->data.application, metadata->length);
    }
}

// The program flac can keep the chunks of the file that it encodes. Each is in a block of its own, with the
// header that it had.
void FlacStream::AddOriginalContents(const FLAC__StreamMetadata_Application &block, size_t length)
{
    constexpr size_t idBytes = 4, headerBytes = 8, wave64HeaderBytes = 24;
    const std::string_view format(reinterpret_cast<const char *>(block.id), idBytes),
        chunk(reinterpret_cast<const char *>(block.data), length - idBytes);
    // A RIFF or AIFF chunk starts with a 4-byte name and a 4-byte size, a Wave64 chunk with a
    // 16-byte GUID and an 8-byte size. The block's length includes the id: 30 bytes of "riff" hold
    // a chunk of 26, of which 18 are contents.
    const size_t header = format == "w64 " ? wave64HeaderBytes : headerBytes;
    if (chunk.size() <= header)
        return;
    if (const wchar_t *const name = NameChunkContents(chunk.substr(0, idBytes), chunk.substr(header)))
        OriginalContents.Append({name}, false);
}

void FlacStream::error_callback(FLAC__StreamDecoderErrorStatus status)
{
    const XStr text = XStr::FromUTF8(FLAC__StreamDecoderErrorStatusString[status]);
    // Data between or after the audio also causes this error, such as a tag at the end. Lost audio is noticed
    // by its missing frames, the MD5 sum or the number of samples.
    if (status == FLAC__STREAM_DECODER_ERROR_STATUS_LOST_SYNC)
        Notices.Add(DescribeDamage(text));
    else
        ReportDamage(text);
}

XStr FlacStream::DescribeDamage(const XStr &what) const
{
    return L"Encountered '" + what + L"' in FLAC File '" + input_.Source() + L"'";
}

// Either notes the damage and lets decoding go on, or sets damaged_, on which write_callback
// aborts and DecodeBlock fails.
void FlacStream::ReportDamage(const XStr &what)
{
    if (IgnoreErrors) {
        Notices.Add(DescribeDamage(what));
        return;
    }
    damaged_ = true;
    Fail(DescribeDamage(what) + L". The file is damaged." + AdviseToContinue(L"FLAC"));
}
