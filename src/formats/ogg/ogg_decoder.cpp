#include "formats/ogg/ogg_decoder.h"

#include "tags/vorbis/mapping.h"
#include "tags/vorbis/ogg_pages.h"
#include "tags/vorbis/ogg_tags.h"

#include <algorithm>

// The last page of a stream says that it is the last. False when the file ends before.
bool clOggDecoder::HasLastPage()
{
    if (!input_.CanSeek())
        return true;
    const int64_t size = input_.GetSize();
    XMem tail(static_cast<size_t>(std::min<int64_t>(size, 2 * OggPage::LargestSize)));
    if (!input_.ReadAt(size - std::ssize(tail), tail.data(), tail.size()))
        return true;
    std::string_view text(reinterpret_cast<const char *>(tail.data()), tail.size());
    for (size_t at; (at = text.rfind("OggS")) != text.npos; text = text.substr(0, at))
        if (const OggPage page = OggPage::Find(std::span(tail).subspan(at)); !page.IsEmpty())
            return page.Flags() & OggPage::Last;
    return true;
}

bool clOggDecoder::ReadSound(std::vector<float> &samples, bool &last)
{
    const size_t channels = stream_.Format->nChannels;
    const int64_t wanted = soundRate_ / 2;
    samples.resize(static_cast<size_t>(wanted) * channels);
    int64_t filled = 0;
    while (filled < wanted && !last) {
        const int64_t count = sound_->Read(&samples[static_cast<size_t>(filled) * channels], wanted - filled);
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

bool clOggDecoder::WriteTags(const XStr &path, NTag &tags)
{
    return UpdateFile(path, "WriteIDTags", [&tags](XFile &file) {
        WriteOggTags(file, tags);
        return true;
    });
}

bool clOggDecoder::DeleteTags(const XStr &path, const XStrList &names)
{
    return UpdateFile(path, "DeleteATag", [&names](XFile &file) {
        RemoveOggTags(file, names);
        return true;
    });
}
