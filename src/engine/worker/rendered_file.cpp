/*
 * Serves raw samples from a file front to back; each block points into one reused buffer, so its
 * data lasts only until the next read.
 */
#include "engine/worker/rendered_file.h"

#include <algorithm>

bool RenderedFile::Open(const XStr &path, const XWaveFormat &format)
{
    if (!file_.OpenRead(path))
        return false;
    format_ = format;
    size_ = file_.GetSize();
    position_ = 0;
    // Holds at least one frame, even where 500 ms would come to fewer bytes.
    buffer_.resize(static_cast<size_t>(std::max<int64_t>(format.MSToBytes(500), format->nBlockAlign)));
    return true;
}

bool RenderedFile::ReadBlock(STQxAudioBlock &block)
{
    const int64_t length = std::clamp<int64_t>(size_ - position_, 0, std::ssize(buffer_));
    if (!file_.ReadExactly(buffer_.data(), static_cast<size_t>(length)))
        return false;
    block.Data = buffer_.data();
    block.Length = static_cast<uint32_t>(length);
    block.PositionMs = format_.BytesToMS(position_);
    position_ += length;
    block.Last = position_ >= size_;
    return true;
}
