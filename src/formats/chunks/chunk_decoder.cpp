/*
 * Reads uncompressed audio from files made of chunks, whose names and prefix come from layout_.
 * ReadHeader finds the format and sound chunks, then PrepareToDecode brings the input to the first
 * frame of the range, and Decode reads on from there and converts the samples. They share
 * position_, the input's offset in bytes from the first frame, which lets streams without seeking
 * be read in order. EditFile works on its own scan of the file instead.
 */
#include "formats/chunks/chunk_decoder.h"

#include "core/byte_order.h"
#include "core/text/number_format.h"

#include <algorithm>
#include <stdexcept>

namespace
{

// Checked before the chunk is loaded, so that a damaged length cannot demand a lot of memory.
constexpr uint64_t MaxFormatLength = 128000;

}   // namespace

// The sound chunk of AIFF begins with the number of bytes between this prefix and the first frame. In a
// stream, this moves the input past the prefix.
uint64_t clChunkDecoder::ReadAudioOffset(const Chunk &audio)
{
    // Layouts without a prefix, and chunks too short to contain it, have an offset of 0. Only the
    // number at the start of the prefix is used.
    XMem prefix(layout_.AudioPrefix);
    if (prefix.empty() || audio.Length < prefix.size())
        return 0;
    const bool isRead = streamed_ ? input_.Read(prefix.data(), prefix.size()) == prefix.size()
                                  : input_.ReadAt(audio.Position, prefix.data(), prefix.size());
    if (!isRead)
        throw std::runtime_error("Error reading data from file.");
    return ReadBigEndian(prefix.data());
}

bool clChunkDecoder::ReadHeader()
{
    // A stream cannot return to its audio, so the scan stops there, and the format chunk must come
    // first.
    streamed_ = !input_.CanSeek();
    if (!chunks_.Scan(input_, streamed_ ? ChunkFile::Extent::UpToAudio : ChunkFile::Extent::Whole))
        return false;
    const Chunk *format = chunks_.Find(layout_.FormatChunk), *audio = chunks_.Find(layout_.SoundChunk);
    for (const auto &[chunk, name] : {std::pair(format, layout_.FormatChunk), {audio, layout_.SoundChunk}})
        if (!chunk)
            return Fail(L"Error cannot find '" + XStr::FromAnsi(name) + L"' chunk.", "ReadHeader");
    XMem contents;
    if (format->Length > MaxFormatLength)
        return Fail(L"Error '" + format->Name() + L"' chunk is a bad size.", "ReadHeader");
    if (!chunks_.Read(*format, contents) || !ReadFormat(contents))
        return false;

    // A prefix of 8 bytes with an offset of 4 puts the first frame 12 bytes into the chunk, so a
    // length of 1012 leaves 1000 bytes of audio. A chunk shorter than its prefix is accepted as
    // empty if the offset is 0.
    const uint64_t offset = ReadAudioOffset(*audio), prefix = layout_.AudioPrefix + offset;
    if (offset > 0 && prefix > audio->Length)
        return Fail(L"Error '" + audio->Name() + L"' chunk is a bad size.", "ReadHeader");
    audioStart_ = audio->Position + static_cast<int64_t>(prefix);
    audioBytes_ = static_cast<int64_t>(audio->Length - std::min(audio->Length, prefix));
    // A stream is now just behind the prefix, so an offset of 4 gives -4, and PrepareToDecode
    // skips these bytes. For a file, -1 differs from the start of every frame, so the first
    // SeekAudio really seeks.
    position_ = streamed_ ? -static_cast<int64_t>(offset) : -1;
    stream_.Format = stored_;
    // Multiplied in 64 bits, since a high byte rate times 8 can exceed 32 bits.
    stream_.BitRate = static_cast<int32_t>(std::min<uint64_t>(stored_->nAvgBytesPerSec * 8ull, INT32_MAX));
    // -1 marks a stream of unknown length, for which ReadAudio accepts a short read as the end.
    stream_.Frames = audio->Length == Chunk::Unknown ? -1 : audioBytes_ / FrameBytes();
    return true;
}

void clChunkDecoder::FillAudioInfo(STQxAudioInfo &info)
{
    clDecoder::FillAudioInfo(info);
    info.FileSize = RangeFrames() * FrameBytes();
}

XStrList clChunkDecoder::ListFurtherContents() const
{
    const auto hasAudio = [this](const Chunk &chunk) {
        // A chunk that has only the prefix contains no audio and does not count.
        return chunks_.Is(chunk, layout_.SoundChunk) && chunk.Length > layout_.AudioPrefix;
    };
    return std::ranges::count_if(chunks_.Chunks, hasAudio) > 1 ? XStrList{L"further audio"} : XStrList();
}

bool clChunkDecoder::PrepareToDecode()
{
    if (stored_->nChannels == 0)
        return Fail(L"Invalid channel count.", "PrepareToDecodeAudio");
    if (!stored_.IsSupportedSampleFormat())
        return Fail(L"Invalid bit depth value.", "PrepareToDecodeAudio");
    if (!CorrectValidBits())
        return false;
    // For a stream, the loop below also skips the bytes before the first frame, where position_ is
    // negative. It fails on an empty read, as it would never end if the stream stopped before the
    // range.
    const int64_t offset = FirstFrame() * FrameBytes();
    // If the input can't seek, the audio before the range is read and discarded.
    for (XMem skipped; !input_.CanSeek() && position_ < offset;)
        if (!ReadAudio(skipped, std::min(offset - position_, BlockBytes)) || skipped.empty())
            return Fail(L"Error SetPosition returned false.", "PrepareToDecodeAudio");
    // After skipping, the position already matches and no seek is needed.
    return SeekAudio(offset) || Fail(L"Error SetPosition returned false.", "PrepareToDecodeAudio");
}

bool clChunkDecoder::SeekAudio(int64_t offset)
{
    // Succeeds without a seek if the input is already there. Otherwise position_ changes only
    // after a successful seek, so it never claims a place that was not reached.
    if (position_ != offset && !(input_.CanSeek() && input_.Seek(audioStart_ + offset)))
        return false;
    position_ = offset;
    return true;
}

bool clChunkDecoder::Seek(int64_t frame)
{
    return SeekAudio(frame * FrameBytes());
}

bool clChunkDecoder::ReadAudio(XMem &bytes, int64_t maxBytes)
{
    // Zero at or behind the end of the audio. maxBytes must not be negative, because the bounds of
    // a clamp must be in order.
    const int64_t wanted = std::clamp<int64_t>(audioBytes_ - position_, 0, maxBytes);
    bytes.resize(wanted);
    bool error = false;
    bytes.resize(input_.Read(bytes.data(), bytes.size(), XMediaFile::Where::Current, &error));
    // Advances by the bytes really read, even if the read then counts as an error, so position_
    // keeps matching the input.
    position_ += std::ssize(bytes);
    return (!error && (std::ssize(bytes) == wanted || stream_.Frames < 0)) ||
           Fail(L"Error reading data from file.", "ReadDataBlock");
}

bool clChunkDecoder::Decode(STQxAudioBlock &block)
{
    // Some effects decide about whole blocks, so a block must not be long even at a low sample rate.
    constexpr uint32_t maxBlockMs = 2000;
    // At least one frame, even if it is larger than two seconds of audio would suggest, and at
    // most BlockBytes. The result is aligned to frames, so that no sample is split between blocks.
    int64_t maxBytes =
        stored_.AlignBytes(std::clamp<int64_t>(stored_.MSToBytes(maxBlockMs), FrameBytes(), BlockBytes));
    // Stops at the end of the selected range. A negative end means that it is unknown, and the
    // data decides.
    if (EndFrame() >= 0)
        maxBytes = std::min(maxBytes, EndFrame() * FrameBytes() - position_);
    if (!ReadAudio(buffer_, maxBytes))
        return false;
    // The count in position_ refers to stored bytes, so the conversion may change the buffer only
    // after ReadAudio.
    ConvertSamples(buffer_);
    block.Data = buffer_.data();
    block.Length = static_cast<uint32_t>(buffer_.size());
    block.Last = std::ssize(buffer_) < maxBytes;
    return true;
}

bool clChunkDecoder::EditFile(const XStr &path, const std::function<bool(ChunkFile &)> &change,
                              const std::function<bool(PendingEdit &)> &changeAfter)
{
    return UpdateFile(path, "IDTagWriter", [&](XFile &file) {
        // The file is scanned again through the descriptor being edited, so the chunks match its
        // current bytes and not an earlier scan.
        XMediaFile source;
        source.Attach(file.Descriptor());
        ChunkFile chunks(layout_, report_);
        if (!chunks.Scan(source))
            return false;
        // A damaged file is refused before anything changes. A piped one is accepted only if
        // StateLength succeeds.
        if (!chunks.IsIntact() || (chunks.IsPiped() && !StateLength(chunks)))
            return Fail(L"The file '" + path + L"' is damaged or incomplete. Its tags were left as they are.",
                        "IDTagWriter");
        // The order matters: "change" edits the list of chunks, Save puts it into the edit, and
        // changeAfter then edits what follows. A failure before Commit returns without committing.
        PendingEdit edit(file);
        // The change may have treated a chunk that could not be read as one without tags. Saving would lose
        // them.
        if (!change(chunks) ||
            !(source.TransferFailure().IsEmpty() || Fail(L"Error reading data from file.", "IDTagWriter")) ||
            !chunks.Save(edit))
            return false;
        edit.Commit(changeAfter(edit));
        return true;
    });
}

// Lists the chunks in the order of the scan, including repeated names.
XStr clChunkDecoder::ListChunks() const
{
    XStrList list;
    for (const Chunk &chunk : chunks_.Chunks)
        list.Add(ShowName(chunk) + L" " +
                 FormatFileSize(static_cast<int64_t>(chunk.Length), false, ignoreSettings_ ? 1 : 0));
    return list.Join(L",  ");
}
