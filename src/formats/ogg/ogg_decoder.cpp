/*
 * Opens Ogg files, reads their tags and delivers decoded audio in half-second blocks for the codec
 * decoders derived from it. While a header is read, MakeInput examines the file if needed and
 * fills damage_, which BeginAudio reports later, so the input must be made before decoding begins.
 * BeginAudio also stores the reader that ReadAudio then drains. If the codec library rejects the
 * file, HandOverToFFmpeg passes it on, and Open adds the tags itself.
 */
#include "formats/ogg/ogg_decoder.h"

#include "core/text/text_tools.h"
#include "engine/bases/trailing_audio.h"
#include "formats/ogg/edit_tags.h"
#include "tags/vorbis/mapping.h"
#include "tags/vorbis/ogg_pages.h"
#include "tags/vorbis/ogg_tags.h"
#include "tags/vorbis/opus_gain.h"

#include <algorithm>

bool clOggDecoder::Open(STDecoderOpenRequest &request)
{
    // Cleared before the base class opens the file, because HandOverToFFmpeg sets it during that
    // call. A value left from the previous file would replace tags that were read in the normal
    // way.
    isHandedOver_ = false;
    const bool isOpen = clLossyDecoder::Open(request);
    if (isOpen && isHandedOver_ && (request.Flags & STDecoderOpenRequest::IDTags))
        request.TagData = ReadFileTags(request.FileName).ToRaw();
    return isOpen;
}

NTag clOggDecoder::ReadFileTags(const XStr &path) const
{
    // Declared outside the try block, so that an error in the middle loses only the tags that were
    // not read yet. URLs give an empty result.
    NTag tags;
    try {
        XFile file;
        if (!XMediaFile::IsURL(path) && file.OpenReadMedia(path))
            ReadOggTags(file, Codec(), tags);
    } catch (const std::runtime_error &error) {
        ReportDamage(XStr::FromUTF8(error.what()), "ReadIDTags");
    }
    return tags;
}

// FFmpeg skips damaged pages without a message.
bool clOggDecoder::HandOverToFFmpeg()
{
    // Called for its side effect too: MakeInput refreshes damage_, which the next condition tests.
    // The individual findings are replaced by one general warning here, since BeginAudio, which
    // would list them, belongs to decoding with the library.
    const OggInput input = MakeInput();
    if (input.Check.HasGap() || !damage_.IsEmpty())
        ReportDamage(L"Warning: the file is damaged, some of its audio may be missing.", "Open");
    isHandedOver_ = DelegateTo(L"abc.mka");
    return isHandedOver_;
}

bool clOggDecoder::SetPosition(int64_t frame)
{
    // After a jump, the count of frames left would no longer match the position, so the warning at
    // the stated end is switched off.
    framesToStatedEnd_ = 0;
    return clLossyDecoder::SetPosition(frame);
}

OggInput clOggDecoder::MakeInput()
{
    OggInput input(input_);
    if (WillDecodeAll() && !input_.IsRemote())
        input.Examine();
    damage_ = input.Check.ListDamage(Codec() == OggCodec::Opus);
    return input;
}

clOggDecoder::Ending clOggDecoder::FindEnding()
{
    if (!input_.CanSeek())
        return Ending::Unflagged;
    const int64_t size = input_.GetSize();
    // The tail is as long as the largest possible page, or the whole file if that is shorter. So
    // the last complete page must begin within it.
    XMem tail(static_cast<size_t>(std::min<int64_t>(size, OggPage::MaxSize)));
    if (!input_.ReadAt(size - std::ssize(tail), tail.data(), tail.size()))
        return Ending::Unflagged;
    const size_t lastPage =
        std::string_view(reinterpret_cast<const char *>(tail.data()), tail.size()).rfind("OggS");
    if (lastPage == std::string_view::npos)
        return Ending::Unflagged;
    const OggPage page = OggPage::Find(std::span(tail).subspan(lastPage), true);
    // The signature was found, so an empty result means that the page starts but its end is not
    // there.
    return page.IsEmpty()                 ? Ending::InsidePage
           : page.Flags() & OggPage::Last ? Ending::Flagged
                                          : Ending::Unflagged;
}

void clOggDecoder::FindFurtherContents(OggAudioReader &reader)
{
    hasFurtherStreams_ = HasInterleavedStreams(input_);
    hasFurtherTags_ = reader.HasFurtherTags();
}

// If the end-of-stream flag is set, the library removes the padding of the last packet. Then all of its
// output is audio, even where that is longer than the stated length, as in files that were concatenated or
// remuxed.
void clOggDecoder::BeginAudio(OggAudioReader &reader, uint32_t rate)
{
    const Ending ending = FindEnding();
    for (const XStr &damage : damage_)
        ReportDamage(damage, "Open");
    // A truncated last page is reported only if nothing else was, so that the same damage doesn't
    // lead to two messages.
    if (damage_.IsEmpty() && ending == Ending::InsidePage)
        WarnTruncated();
    stream_.AreFramesEstimated = ending == Ending::Flagged;
    reader_ = &reader;
    audioRate_ = rate;
    damageReported_ = false;
    // With INT64_MAX, only the real end of the audio brings the counter to zero. An unknown length
    // of -1 becomes 0, which means no warning.
    const int64_t frames = stream_.AreFramesEstimated ? INT64_MAX : std::max<int64_t>(reader.Frames(), 0);
    framesToStatedEnd_ = input_.IsRemote() ? frames : 0;
}

void clOggDecoder::WarnAtStatedEnd(int64_t frames, bool last)
{
    if (framesToStatedEnd_ == 0)
        return;
    // With 30000 frames left, a block of 24000 leaves 6000, and the next block brings it to 0 and
    // triggers the check for further pages. The last block always brings it to 0. The early return
    // above then prevents a second check.
    framesToStatedEnd_ -= last ? framesToStatedEnd_ : std::min(frames, framesToStatedEnd_);
    if (framesToStatedEnd_ == 0 && HasOggPage(input_, input_.Tell(), input_.GetSize()))
        WarnAudioAfterEnd(report_);
}

bool clOggDecoder::ReadAudio(std::vector<float> &samples, bool &last)
{
    const size_t channels = stream_.Format->nChannels;
    const int64_t wanted = audioRate_ / 2;
    samples.resize(static_cast<size_t>(wanted) * channels);
    int64_t filled = 0;
    // The reader may return less than requested, so this repeats until the block is full. At 48
    // kHz that is 24000 frames. The caller must pass "last" as false, or nothing is read. After an
    // accepted error, the negative count adds nothing and the loop goes on behind the damage. If
    // the audio ends exactly with a full block, the next call returns no samples and sets "last".
    while (filled < wanted && !last) {
        const int64_t count =
            reader_->Read(&samples[static_cast<size_t>(filled) * channels], wanted - filled);
        if (count < 0 && !AcceptError(count))
            return false;
        last = count == 0;
        filled += std::max<int64_t>(count, 0);
    }
    samples.resize(static_cast<size_t>(filled) * channels);
    WarnAtStatedEnd(filled, last);
    return true;
}

void clOggDecoder::FillTags(const VorbisComments &comments, const CommentFormat &format, NTag &tags,
                            XStr &kinds)
{
    VorbisCommentsToTag(comments, format, tags);
    // Tested before AddTagsAround, so that this kind is named only if the comments themselves gave
    // tags.
    if (!tags.Tags.empty())
        kinds = L"Vorbis Comment";
    if (Codec() == OggCodec::Opus)
        R128ToReplayGain(tags);
    AddTagsAround(tags, kinds);
    RequireAllComments(comments);
}

bool clOggDecoder::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    // The callback has no failure result of its own, so a failure in ChangeOggFileTags can leave
    // it only as an exception.
    return UpdateFile(path, "WriteIDTags", [&](XFile &file) {
        ChangeOggFileTags(file, Codec(), tags, removed);
        return true;
    });
}

bool clOggDecoder::RemoveTags(const XStr &path)
{
    return UpdateFile(path, "DeleteATag", [this](XFile &file) {
        RemoveOggFileTags(file, Codec());
        return true;
    });
}

XStrList clOggDecoder::ListFurtherContents() const
{
    XStrList contents;
    if (hasFurtherStreams_)
        contents.Add(L"further streams");
    if (hasFurtherTags_)
        contents.Add(L"tags of further songs");
    return contents;
}
