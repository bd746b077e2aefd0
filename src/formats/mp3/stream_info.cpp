/*
 * Determines the length, bit rate and encoder of a stream. An info frame is the preferred source.
 * Without one, a seekable file is sampled in its middle, and if its rate proves constant there,
 * the length follows from the size. The encoder name comes from the info frame, then from the end
 * of the file, and at last from a guess, which uses the bit rate and so must follow its
 * calculation.
 */
#include "formats/mp3/stream_info.h"

#include <algorithm>
#include <string_view>

// Reads the last bytes before the offset "end", at most count.
static XMem ReadBefore(XMediaFile &file, int64_t end, int64_t count)
{
    // Near the start of the file, fewer bytes are read: with an end of 500 and a count of 2048, it
    // is 500 bytes from offset 0. A failed read gives an empty result.
    XMem bytes(static_cast<size_t>(std::min(end, count)));
    if (!file.ReadAt(end - std::ssize(bytes), bytes.data(), bytes.size()))
        bytes.clear();
    return bytes;
}

// LAME pads the last frames with its name and version.
static XStr FindLameName(XMediaFile &file, int64_t end)
{
    const XMem tail = ReadBefore(file, end, 2048);
    const std::string_view text(reinterpret_cast<const char *>(tail.data()), tail.size());
    const size_t name = text.find("LAME");
    return name == text.npos ? XStr() : XStr::FromAnsi(text.substr(name, 9));
}

MPEGStreamInfo::MPEGStreamInfo(XMediaFile &file, MPEGInput &input, const MPEGFrameHeader &first)
    : First(first), Info(first, input.Peek(first.Length)), Encoder(Info.Encoder)
{
    const bool isFile = file.CanSeek();
    IsVBR = Info.Kind == MPEGInfoFrame::Xing || Info.Kind == MPEGInfoFrame::VBRI;
    // MeasureVBR sets the length and bit rate itself if it returns true. Otherwise, ComputeLength
    // does so, for a web stream with the byte count of the info frame, if there is one.
    if (Info.Kind != MPEGInfoFrame::None || !isFile || !MeasureVBR(file, input))
        ComputeLength(isFile ? input.Size() : Info.ByteCount.value_or(0));
    // A live stream has no known size, so the calculated rate is 0 and that of the first frame is
    // used.
    if (BitRate == 0 && !isFile)
        BitRate = static_cast<int32_t>(First.BitRate * 1000);
    if (Encoder.IsEmpty() && isFile)
        Encoder = FindLameName(file, input.End());
    if (Encoder.IsEmpty())
        GuessEncoder();
}

void MPEGStreamInfo::ComputeLength(int64_t bytes)
{
    constexpr int64_t minFrameBytes = 24;   // at 8 kbit/s and 24 kHz
    if (Info.FrameCount) {
        // A damaged frame count could claim an absurd length, so the size limits it: 24000 bytes
        // allow at most 1001 frames.
        const int64_t maxFrames = bytes > 0 ? bytes / minFrameBytes + 1 : UINT32_MAX;
        Samples = std::min<int64_t>(*Info.FrameCount, maxFrames) * First.Samples;
        IsGapless = Info.LameValues && Info.LameValues->Delay != 0 && Info.LameValues->Padding != 0;
        // Delay and padding are silence that the encoder added. With 1000 frames of 1152 samples,
        // a delay of 576 and a padding of 1000, 1150424 samples remain.
        if (IsGapless)
            Samples = std::max<int64_t>(Samples - Info.LameValues->Delay - Info.LameValues->Padding, 0);
        // Removes only what exceeds 529 samples and one frame: with frames of 1152 samples, a
        // delay of 2000 removes 319, and one of 1600 removes nothing.
        if (Info.Kind == MPEGInfoFrame::VBRI)
            Samples -= std::clamp<int64_t>(int64_t{Info.Delay} - 529 - First.Samples, 0, Samples);
    } else if (First.BitRate) {
        // The header's rate is in kbit/s, so the first division gives milliseconds: 1000000 bytes
        // at 128 kbit/s are 62500 ms, or 2756250 samples at 44100 Hz.
        Samples = bytes * 8 / First.BitRate * First.SampleRate / 1000;
    }
    Milliseconds = Samples * 1000 / First.SampleRate;
    BitRate = static_cast<int32_t>(Milliseconds ? bytes * 8000 / Milliseconds : 0);
}

// Files without an info frame may have a variable bit rate, too. To find out, this reads a part from the
// middle.
bool MPEGStreamInfo::MeasureVBR(XMediaFile &file, const MPEGInput &input)
{
    constexpr int64_t minSize = 20000, partSize = 100000;
    if (input.Size() < minSize)
        return false;
    const int64_t half = input.Size() / 2;
    // The part starts at the middle and stays within the input: 1000000 bytes give the 100000
    // after the middle, while 50000 bytes give the second half.
    const XMem part =
        ReadBefore(file, input.Begin() + half + std::min(half, partSize), std::min(half, partSize));
    std::span<const uint8_t> bytes = part;
    int64_t frames = 0, sum = 0;
    MPEGFrameHeader header;
    for (size_t at; (at = FindMPEGFrame(bytes, header)) < bytes.size();) {
        // Walks from frame to frame while the headers fit the stream. A length of 0 must end this
        // loop, since it would not advance.
        for (bytes = bytes.subspan(at);
             header.Length && header.Read(bytes, First.BitRate) && header.IsOfStream(First);
             bytes = bytes.subspan(std::min<size_t>(header.Length, bytes.size()))) {
            ++frames;
            sum += header.BitRate;
            IsVBR = IsVBR || header.BitRate != First.BitRate;
        }
        // Moves on by one byte, or the search would find the same place again.
        bytes = bytes.subspan(std::min<size_t>(1, bytes.size()));
    }
    // Without any frames, IsVBR is still false here, so the division below cannot be by zero.
    if (!IsVBR)
        return false;
    BitRate = static_cast<int32_t>(sum * 1000 / frames);
    // Extends the average of the part to the whole input, so the length is an estimate.
    Milliseconds = input.Size() * 8000 / BitRate;
    Samples = Milliseconds * First.SampleRate / 1000;
    return true;
}

// Encoders set different bits in the frame headers.
void MPEGStreamInfo::GuessEncoder()
{
    if (First.Layer == MPEGFrameHeader::LayerI)
        return;
    // The first matching test wins, so their order matters: an original 128 kbit/s stereo stream
    // with a checksum counts as Lame, not Blade. BitRate is in bit/s here, but First.BitRate in
    // kbit/s.
    if ((First.IsOriginal && First.HasCRC) || BitRate >= 384000)
        Encoder = L"Lame (Guess)";
    else if (First.BitRate <= 160 && First.ChannelMode == MPEGFrameHeader::Stereo)
        Encoder = L"Blade (Guess)";
    else if (First.IsOriginal && (First.IsCopyright || Info.Flags != 0))
        Encoder = L"Xing (Guess)";
    else if (First.Layer == MPEGFrameHeader::LayerII)
        Encoder = L"QDesign (Guess)";
    else if (First.ChannelMode == MPEGFrameHeader::DualChannel && First.HasCRC)
        Encoder = L"Shine (Guess)";
    else
        Encoder = L"FHG (Guess)";
}
