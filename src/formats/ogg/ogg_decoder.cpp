#include "formats/ogg/ogg_decoder.h"

#include "engine/bases/joined_files.h"
#include "tags/vorbis/mapping.h"
#include "tags/vorbis/ogg_pages.h"
#include "tags/vorbis/ogg_tags.h"

#include <algorithm>

bool clOggDecoder::Open(STDecoderOpenRequest &request)
{
    isForeign_ = false;
    willDecode_ = request.Flags & STDecoderOpenRequest::PrepareDecode;
    const bool isOpen = clLossyDecoder::Open(request);
    if (isOpen && isForeign_ && (request.Flags & STDecoderOpenRequest::IDTags))
        request.TagData = ReadFileTags(request.FileName).ToRaw();
    return isOpen;
}

NTag clOggDecoder::ReadFileTags(const XStr &path) const
{
    NTag tags;
    try {
        XFile file;
        if (!XMediaFile::IsURL(path) && file.OpenReadMedia(path))
            ReadOggTags(file, tags);
    } catch (const std::runtime_error &error) {
        StdReportInfo(XStr::FromUTF8(error.what()), report_, "ReadIDTags");
    }
    return tags;
}

bool clOggDecoder::HandOverToFFmpeg()
{
    isForeign_ = HandOver(L"abc.mka");
    return isForeign_;
}

bool clOggDecoder::SetPosition(int64_t frame)
{
    framesToEnd_ = 0;
    return clLossyDecoder::SetPosition(frame);
}

OggInput clOggDecoder::MakeInput()
{
    OggInput input(input_);
    if (willDecode_ && !input_.IsRemote())
        input.MakeSerialsUnique();
    isStartMissing_ = input.IsStartMissing;
    return input;
}

clOggDecoder::Ending clOggDecoder::FindEnding()
{
    if (!input_.CanSeek())
        return Ending::Unmarked;
    const int64_t size = input_.GetSize();
    XMem tail(static_cast<size_t>(std::min<int64_t>(size, OggPage::LargestSize)));
    if (!input_.ReadAt(size - std::ssize(tail), tail.data(), tail.size()))
        return Ending::Unmarked;
    const size_t at =
        std::string_view(reinterpret_cast<const char *>(tail.data()), tail.size()).rfind("OggS");
    if (at == std::string_view::npos)
        return Ending::Unmarked;
    const OggPage page = OggPage::Find(std::span(tail).subspan(at), true);
    return page.IsEmpty()                 ? Ending::InsidePage
           : page.Flags() & OggPage::Last ? Ending::Marked
                                          : Ending::Unmarked;
}

// Many programs leave out the mark of the last page, so that proves no loss. With the mark the library drops
// the last packet's padding itself; all that it gives is then audio, of which a file that was joined or
// remuxed holds more than it says.
void clOggDecoder::BeginAudio(OggAudioReader &reader, uint32_t rate)
{
    const Ending ending = FindEnding();
    if (isStartMissing_)
        TellMissingStart();
    if (ending == Ending::InsidePage)
        TellMissingEnd();
    stream_.IsEstimate = ending == Ending::Marked;
    reader_ = &reader;
    audioRate_ = rate;
    damageReported_ = false;
    const int64_t frames = stream_.IsEstimate ? INT64_MAX : std::max<int64_t>(reader.Frames(), 0);
    framesToEnd_ = input_.IsRemote() ? frames : 0;
}

void clOggDecoder::WatchForEnd(int64_t frames, bool last)
{
    if (framesToEnd_ == 0)
        return;
    framesToEnd_ -= last ? framesToEnd_ : std::min(frames, framesToEnd_);
    if (framesToEnd_ == 0 && HasOggPage(input_, input_.Tell(), input_.GetSize()))
        TellAudioBehindEnd(report_);
}

bool clOggDecoder::ReadAudio(std::vector<float> &samples, bool &last)
{
    const size_t channels = stream_.Format->nChannels;
    const int64_t wanted = audioRate_ / 2;
    samples.resize(static_cast<size_t>(wanted) * channels);
    int64_t filled = 0;
    while (filled < wanted && !last) {
        const int64_t count =
            reader_->Read(&samples[static_cast<size_t>(filled) * channels], wanted - filled);
        if (count < 0 && !AcceptError(count))
            return false;
        last = count == 0;
        filled += std::max<int64_t>(count, 0);
    }
    samples.resize(static_cast<size_t>(filled) * channels);
    WatchForEnd(filled, last);
    return true;
}

void clOggDecoder::FillTags(const VorbisComments &comments, const CommentFormat &format, NTag &tags,
                            XStr &kinds)
{
    VorbisCommentsToTag(comments, format, tags);
    if (!tags.Tags.empty())
        kinds = L"Vorbis Comment";
}

bool clOggDecoder::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    return UpdateFile(path, "WriteIDTags", [&](XFile &file) {
        WriteOggTags(file, tags, removed);
        return true;
    });
}

bool clOggDecoder::RemoveTags(const XStr &path)
{
    return UpdateFile(path, "DeleteATag", [](XFile &file) {
        RemoveOggTags(file, {});
        return true;
    });
}
