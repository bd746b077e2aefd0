/*
 * Decodes packets from a source one by one and hides gaps and seeking from the caller. The
 * constructor decodes the first packet to learn format and length, and keeps it for the first call
 * of Next. MoveTo sets skip_, which Next then works off.
 */
#include "formats/m4a/packet_decoder.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

PacketDecoder::PacketDecoder(std::unique_ptr<PacketSource> source, std::unique_ptr<FrameDecoder> decoder)
    : source_(std::move(source)), decoder_(std::move(decoder))
{
    if (DecodeNext(first_) != Result::Audio || first_.empty())
        throw std::runtime_error("The first packet can't be decoded.");
    format_ = decoder_->Format();
    packetFrames_ = static_cast<int64_t>(first_.size() / format_.BlockBytes());
}

PacketDecoder::Result PacketDecoder::DecodeNext(XMem &samples)
{
    try {
        // End and a packet that can't be read are kept apart, as decoding may go on after the
        // latter.
        if (!source_->Next(packet_))
            return Result::End;
    } catch (const lib4pm::exception &) {
        return Result::Missing;
    }
    return decoder_->Decode(packet_, samples) ? Result::Audio : Result::Damaged;
}

PacketDecoder::Result PacketDecoder::Next(XMem &samples)
{
    Result result = Result::Audio;
    if (first_.empty())
        result = DecodeNext(samples);
    else
        samples = std::exchange(first_, {});
    if (result == Result::Audio && decoder_->Format() != format_)
        result = Result::Damaged;
    const size_t frameBytes = format_.BlockBytes();
    // Silence of the usual length keeps later audio in place.
    if (result == Result::Missing || result == Result::Damaged)
        samples.assign(static_cast<size_t>(packetFrames_) * frameBytes, 0);
    // One packet may be too short for the skip, so the rest carries over to the next.
    const auto skipped = std::min(static_cast<size_t>(skip_), samples.size() / frameBytes);
    samples.erase(samples.begin(), samples.begin() + static_cast<std::ptrdiff_t>(skipped * frameBytes));
    skip_ -= static_cast<int64_t>(skipped);
    return result;
}

// AAC packets overlap, and SBR needs one more packet, so decoding must begin two packets earlier.
void PacketDecoder::MoveTo(int64_t frame)
{
    constexpr int64_t leadIn = 2;
    // With 1024 frames per packet, frame 10240 asks for packet 8 and skips 2048.
    const auto wanted = static_cast<uint64_t>(std::max<int64_t>(frame / packetFrames_ - leadIn, 0));
    const uint64_t packet = source_->SyncPacketBefore(wanted);
    MoveTo(packet, frame - static_cast<int64_t>(packet) * packetFrames_);
}

void PacketDecoder::MoveTo(uint64_t packet, int64_t framesToSkip)
{
    skip_ = framesToSkip;
    // The kept packet is already decoded, so nothing has to be reset.
    if (packet == 0 && !first_.empty())
        return;
    first_.clear();
    decoder_->Reset();
    source_->MoveTo(packet);
}
