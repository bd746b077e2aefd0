#include "formats/mp3/input.h"

#include "core/byte_order.h"
#include "core/text/text_tools.h"
#include "core/wrong_bits.h"
#include "engine/bases/trailing_audio.h"
#include "formats/mp3/info_frame.h"
#include "formats/mp3/layer2.h"
#include "formats/mp3/side_info.h"
#include "tags/id3/frames.h"
#include "tags/id3/id3v2.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <utility>

static constexpr size_t PieceSize = 1 << 16;
// Twice the length of any frame, since in free format it follows from the next header.
static constexpr size_t TwoFrames = 8192;

static bool BeginsTag(std::span<const uint8_t> bytes)
{
    constexpr std::string_view signatures[] = {"ID3", "TAG", "APETAGEX", "LYRICSBEGIN"};
    return std::ranges::any_of(signatures,
                               [&](std::string_view tag) { return AsText(bytes).starts_with(tag); });
}

// Programs find tags at the end only if nothing follows them. "TAG+" repeats an ID3v1 tag with longer texts.
static bool BeginsLostTag(std::span<const uint8_t> bytes)
{
    const std::string_view text = AsText(bytes);
    return BeginsTag(bytes) && !text.starts_with("TAG+");
}

static bool AreZeros(std::span<const uint8_t> bytes)
{
    return std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; });
}

// Some programs append a few zeros.
static bool IsPadding(std::span<const uint8_t> bytes)
{
    constexpr size_t maxSize = 4096;
    return bytes.size() <= maxSize && AreZeros(bytes);
}

// Tells an info frame whose header is damaged.
static bool HasInfoName(std::span<const uint8_t> bytes)
{
    const std::string_view text = AsText(bytes);
    return text.find("Xing") != text.npos || text.find("Info") != text.npos;
}

static constexpr int64_t ChunkHeaderSize = 8;

// Some files are Wave files in spite of their extension.
static size_t WaveHeaderSize(std::span<const uint8_t> bytes)
{
    const std::string_view text = AsText(bytes);
    const size_t data = text.starts_with("RIFF") ? text.find("data") : text.npos;
    return data == text.npos ? 0 : std::min<size_t>(data + ChunkHeaderSize, bytes.size());
}

bool MPEGInput::FindAudio(MPEGFrameHeader &first)
{
    const int64_t size = file_.GetSize();
    end_ = size > 0 ? size : INT64_MAX;
    if (size > 0)
        end_ -= SizeOfTagsAtEnd(file_);
    tagsStart_ = end_;
    SkipID3v2Tags();
    tagsEnd_ = position_;

    constexpr int64_t maxJunk = 2 << 20;
    if (!MoveToFrame(first, maxJunk))
        return false;
    begin_ = position_;
    LeaveOutChunksAfterAudio();
    return true;
}

// Leaves out the tags and other chunks at the end of a Wave file. Its sizes may be wrong, so there must
// really be one.
void MPEGInput::LeaveOutChunksAfterAudio()
{
    const std::span<const uint8_t> skipped = PeekRange(tagsEnd_, begin_);
    const size_t headerSize = WaveHeaderSize(skipped);
    if (headerSize == 0 || !file_.CanSeek())
        return;
    const auto size = ReadLittleEndian<uint32_t>(&skipped[headerSize - 4]);
    const int64_t audioEnd = tagsEnd_ + static_cast<int64_t>(headerSize) + size;
    const int64_t contents = audioEnd + size % 2 + ChunkHeaderSize;
    if (audioEnd <= begin_ || contents > end_)
        return;
    const std::span<const uint8_t> header = PeekRange(contents - ChunkHeaderSize, contents);
    if (header.size() == ChunkHeaderSize && ReadLittleEndian<uint32_t>(&header[4]) <= end_ - contents &&
        std::ranges::all_of(header.first(4), [](uint8_t c) { return c >= ' ' && c <= '~'; }))
        end_ = tagsStart_ = audioEnd;
}

bool MPEGInput::LacksStart(const MPEGFrameHeader &first)
{
    std::span<const uint8_t> skipped = PeekRange(tagsEnd_, begin_);
    skipped = skipped.subspan(WaveHeaderSize(skipped));
    // A recorded broadcast begins inside a frame. Whole frames of a constant bit rate differ by one byte.
    MPEGFrameHeader header;
    const bool hasHeader = header.Read(skipped) && header.IsOfStream(first);
    const bool isPartOfFrame = skipped.size() + 1 < first.Length && !HasInfoName(skipped) && !hasHeader;
    return !isPartOfFrame && !BeginsTag(skipped) && !IsPadding(skipped);
}

bool MPEGInput::HasDamagedTag()
{
    constexpr std::string_view signature = "ID3";
    const int64_t position = std::exchange(position_, tagsEnd_);
    const std::string_view start = AsText(Peek(signature.size()));
    const bool isTag = start == signature || DifferByOneBit(start, signature);
    position_ = position;
    return begin_ > tagsEnd_ && isTag;
}

bool MPEGInput::MoveToFrame(MPEGFrameHeader &frame, int64_t maxSkipped)
{
    for (int64_t skipped = 0; skipped < maxSkipped; skipped += PieceSize) {
        const std::span<const uint8_t> bytes = Peek(2 * PieceSize);
        const size_t offset = FindMPEGFrame(bytes, frame);
        if (offset < std::min(bytes.size(), PieceSize)) {
            position_ += static_cast<int64_t>(offset);
            return true;
        }
        if (bytes.size() <= PieceSize)
            break;
        position_ += PieceSize;
    }
    return false;
}

void MPEGInput::SkipID3v2Tags()
{
    constexpr size_t headerSize = 10;
    const auto nextSize = [this] {
        return file_.CanSeek() ? TagID3v2(file_, position_).GetTagSize()
                               : static_cast<int64_t>(id3parser::tagSize(Peek(headerSize)));
    };
    while (const int64_t size = nextSize()) {
        if (size > end_ - position_)
            return;   // the size is wrong, so the audio may begin inside the supposed tag
        position_ += size;
    }
}

std::span<const uint8_t> MPEGInput::Peek(size_t count)
{
    count = static_cast<size_t>(std::clamp<int64_t>(end_ - position_, 0, static_cast<int64_t>(count)));
    if (position_ < bufferStart_ || position_ > BufferEnd())
        MoveBuffer();
    if (BufferEnd() - position_ < static_cast<int64_t>(count) && BufferEnd() < end_) {
        buffer_.erase(buffer_.begin(), buffer_.begin() + (position_ - bufferStart_));
        bufferStart_ = position_;
        Fill(std::max(count, PieceSize));
    }
    const std::span<const uint8_t> available =
        std::span(buffer_).subspan(static_cast<size_t>(position_ - bufferStart_));
    return available.first(std::min(count, available.size()));
}

std::span<const uint8_t> MPEGInput::PeekRange(int64_t start, int64_t end)
{
    const int64_t position = std::exchange(position_, start);
    const std::span<const uint8_t> bytes = Peek(static_cast<size_t>(end - start));
    position_ = position;
    return bytes;
}

void MPEGInput::MoveBuffer()
{
    // If the stream can't seek, the bytes up to the position must be read.
    while (!file_.CanSeek() && position_ > BufferEnd() && !failed_) {
        bufferStart_ = BufferEnd();
        buffer_.clear();
        Fill(static_cast<size_t>(std::min<int64_t>(position_ - bufferStart_, PieceSize)));
    }
    buffer_.clear();
    bufferStart_ = position_;
    failed_ = failed_ || (file_.CanSeek() && !file_.Seek(position_));
}

void MPEGInput::Fill(size_t size)
{
    const size_t old = buffer_.size();
    buffer_.resize(std::max<int64_t>(std::min<int64_t>(static_cast<int64_t>(size), end_ - bufferStart_), 0));
    bool error = false;
    const size_t count =
        file_.Read(buffer_.data() + old, buffer_.size() - old, XMediaFile::Where::Current, &error);
    failed_ = failed_ || error;
    if (old + count < buffer_.size()) {
        buffer_.resize(old + count);
        end_ = BufferEnd();
    }
}

size_t MPEGInput::Read(void *buffer, size_t count)
{
    const std::span<const uint8_t> bytes = Peek(count);
    std::memcpy(buffer, bytes.data(), bytes.size());
    position_ += std::ssize(bytes);
    return bytes.size();
}

int64_t MPEGInput::FindMoreAudio()
{
    const int64_t position = position_;
    MPEGFrameHeader frame;
    const int64_t next = MoveToFrame(frame, end_ - position_) ? Tell() : -1;
    position_ = position;
    return next;
}

void MPEGInput::LeaveOutEndWithoutAudio()
{
    constexpr int64_t searched = 2 * PieceSize;
    const int64_t position = std::exchange(position_, std::max(begin_, end_ - searched));
    int64_t audioEnd = end_;
    for (MPEGFrameHeader frame; position_ < end_ && MoveToFrame(frame, end_ - position_);) {
        const MPEGFrameHeader first = frame;
        do
            position_ += frame.Length;
        while (frame.ReadNext(Peek(TwoFrames), first));
        audioEnd = std::min(position_, end_);
    }
    position_ = position;
    end_ = audioEnd;
}

// Programs append tags, a line end, or zeros. But zeros may also replace audio.
bool MPEGInput::IsHarmlessEnd(bool isAudioMissing)
{
    constexpr size_t maxZeros = 1 << 16;
    const std::span<const uint8_t> bytes = Peek(maxZeros + 1);
    return bytes.empty() || BeginsTag(bytes) || AsText(bytes) == "\r\n" || AsText(bytes) == "\n" ||
           (bytes.size() <= maxZeros && !isAudioMissing && AreZeros(bytes));
}

// No code for audio contains so many zeros.
static bool HasZeroedPart(std::span<const uint8_t> data)
{
    constexpr uint8_t zeros[16] = {};
    return !std::ranges::search(data, zeros).empty();
}

// Frames of layer II may have zeros after their audio, then up to 196 bytes of other data.
static bool HasZeroedMiddle(std::span<const uint8_t> frame)
{
    constexpr uint8_t zeros[64] = {};
    constexpr size_t maxOtherData = 196;
    const auto run = std::ranges::search(frame, zeros);
    const auto end = std::find_if(run.begin(), frame.end(), [](uint8_t byte) { return byte != 0; });
    return static_cast<size_t>(frame.end() - end) > maxOtherData;
}

// At the end of the audio, encoders fill the remaining space with zeros, their name, or other repeated bytes.
static bool IsAudio(std::span<const uint8_t> bytes)
{
    constexpr size_t maxValuesOfFiller = 24;
    return std::set(bytes.begin(), bytes.end()).size() > maxValuesOfFiller;
}

MPEGInput::Frames MPEGInput::CountFrames(const MPEGFrameHeader &first)
{
    constexpr size_t zeroRun = 8;
    const int64_t position = std::exchange(position_, begin_), audioEnd = std::exchange(end_, tagsStart_);
    Frames frames;
    MPEGFrameData data;
    // Zeros that begin inside the last frame replace audio. Some encoders end every frame in zeros, though.
    bool endsInZeros = false, isZeroed = false;
    MPEGFrameHeader firstAudio;
    for (MPEGFrameHeader frame; position_ < end_ && !failed_; position_ += frame.Length) {
        const std::span<const uint8_t> bytes = Peek(TwoFrames);
        if (frame.ReadNext(Peek(TwoFrames), first)) {
            frames.IsLastTruncated = frame.Length > bytes.size();
            if (frames.IsLastTruncated)
                break;
            const std::span<const uint8_t> whole = bytes.first(frame.Length);
            const bool didEndInZeros = std::exchange(endsInZeros, AreZeros(whole.last(zeroRun)));
            isZeroed = endsInZeros && !didEndInZeros;
            // The audio of a file that was cut begins with data for which there is no frame.
            if (frames.Count > 0 || MPEGInfoFrame(frame, whole).Kind == MPEGInfoFrame::None) {
                const MPEGSideInfo info(frame, whole);
                frames.HasGap |= HasZeroedPart(data.Add(info));
                frames.WrongCRCs += info.HasWrongCRC() || HasWrongLayerIICRC(frame, whole);
                frames.HasGap |= frame.Layer == MPEGFrameHeader::LayerII && HasZeroedMiddle(whole);
            }
        } else {
            // What follows reads on, so that the bytes are no longer in the buffer.
            const bool isTag = BeginsTag(bytes), isLostTag = BeginsLostTag(bytes);
            const bool isStartOfHeader = bytes.size() < 4 && AsText(bytes).starts_with('\xFF');
            const bool isHarmless = IsHarmlessEnd(isZeroed || IsAudio(data.Unused()));
            const int64_t gap = position_;
            if (!MoveToFrame(frame, end_ - position_)) {
                frames.IsLastTruncated = isStartOfHeader;
                frames.HasUnknownEnd = !isHarmless;
                frames.HasLostTag = isLostTag;
                break;
            }
            frames.HasGap |=
                !isTag &&
                (isZeroed || !IsPadding(PeekRange(gap, std::min<int64_t>(position_, gap + TwoFrames))));
        }
        const bool isInfo =
            frames.Count == 0 && MPEGInfoFrame(frame, Peek(frame.Length)).Kind != MPEGInfoFrame::None;
        if (!isInfo && firstAudio.Length == 0)
            firstAudio = frame;
        frames.ChangesFormat |= !isInfo && (frame.SampleRate != firstAudio.SampleRate ||
                                            frame.Channels() != firstAudio.Channels());
        ++frames.Count;
    }
    // Frames of the other layers have no data to check.
    frames.HasUnknownEnd |= isZeroed && position_ == end_ && first.Layer != MPEGFrameHeader::LayerIII;
    position_ = position;
    end_ = audioEnd;
    return frames;
}

// Computes the checksum for each change of the volume by up to this number of steps.
std::vector<uint16_t> MPEGInput::ComputeCRCs(int64_t start, int64_t end, int maxSteps)
{
    const int64_t position = std::exchange(position_, begin_ + start);
    std::vector<uint16_t> crcs(static_cast<size_t>(2 * maxSteps + 1));
    MPEGFrameHeader frame;
    XMem changed;
    while (Tell() < end && frame.Read(Peek(TwoFrames), frame.BitRate)) {
        // In free format, the last frame has no length, since no other follows it.
        const int64_t length = frame.Length ? frame.Length : end - Tell();
        const std::span<const uint8_t> bytes =
            Peek(static_cast<size_t>(std::min<int64_t>({length, end - Tell(), TwoFrames})));
        for (int steps = -maxSteps; uint16_t & crc : crcs) {
            changed.assign(bytes.begin(), bytes.end());
            MPEGSideInfo::ChangeVolume(frame, changed, steps++);
            crc = MPEGInfoFrame::UpdateCRC(crc, changed);
        }
        position_ += std::ssize(bytes);
    }
    position_ = position;
    return crcs;
}

bool MPEGInput::MatchesCRC(uint16_t crc, int64_t start, int64_t end)
{
    const int64_t audioEnd = std::exchange(end_, tagsStart_);
    const auto matches = [&](int steps) {
        return std::ranges::count(ComputeCRCs(start, end, steps), crc) > 0;
    };
    const bool isMatching = begin_ + end > end_ || matches(0) || matches(MPEGSideInfo::MaxVolumeSteps);
    end_ = audioEnd;
    return isMatching;
}
