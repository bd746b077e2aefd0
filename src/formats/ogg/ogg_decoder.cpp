#include "formats/ogg/ogg_decoder.h"

#include "tags/vorbis/mapping.h"
#include "tags/vorbis/ogg_tags.h"

#include <algorithm>
#include <utility>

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

bool clOggDecoder::AcceptDamage(const wchar_t *message, uint32_t choice)
{
    if (std::exchange(toldDamage_, true) || choice == IsIgnored)
        return true;
    if (choice == IsError)
        return Fail(message, "DecodeBlock");
    StdReportInfo(message, report_, "DecodeBlock");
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
