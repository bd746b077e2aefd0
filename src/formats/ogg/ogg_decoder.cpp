#include "formats/ogg/ogg_decoder.h"

#include "tags/vorbis/mapping.h"
#include "tags/vorbis/ogg_pages.h"
#include "tags/vorbis/ogg_tags.h"

#include <algorithm>

bool clOggDecoder::Open(STDecoderOpenRequest &request)
{
    willDecode_ = request.Flags & STDecoderOpenRequest::PrepareDecode;
    return clLossyDecoder::Open(request);
}

OggInput clOggDecoder::MakeInput()
{
    OggInput input(input_);
    if (willDecode_)
        input.MakeSerialsUnique();
    return input;
}

// Whether the last page says that it is longer. That it is marked as the last one proves nothing: many
// programs leave the mark out.
bool clOggDecoder::EndsInsidePage()
{
    if (!input_.CanSeek())
        return false;
    const int64_t size = input_.GetSize();
    XMem tail(static_cast<size_t>(std::min<int64_t>(size, OggPage::LargestSize)));
    if (!input_.ReadAt(size - std::ssize(tail), tail.data(), tail.size()))
        return false;
    const size_t page =
        std::string_view(reinterpret_cast<const char *>(tail.data()), tail.size()).rfind("OggS");
    return page != std::string_view::npos && OggPage::Find(std::span(tail).subspan(page), true).IsEmpty();
}

void clOggDecoder::BeginAudio(OggAudioReader &reader, uint32_t rate)
{
    if (EndsInsidePage())
        TellMissingEnd();
    reader_ = &reader;
    audioRate_ = rate;
    toldDamage_ = false;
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
