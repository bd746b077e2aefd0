/*
 * Encodes PCM audio as Apple Lossless packets in an MP4 file and can check the result by decoding
 * it. Begin settles the sample format and opens codec, file and writer. Encode regroups the
 * incoming audio into packets of fixed length, and End completes and closes the file. With the
 * option "v", Encode also sums up the audio in md5_, which Verify compares after the file is
 * closed.
 */
#include "formats/m4a/encoder.h"

#include "engine/module_lookup.h"
#include "formats/m4a/lossless_speakers.h"

#include <algorithm>
#include <cstring>

const EncoderDescription &clEncoder_ALAC::Describe() const
{
    static constexpr EncoderDescription description = {.Extension = L".m4a", .IsLossless = true};
    return description;
}

int64_t clEncoder_ALAC::EstimateFileSize(const XListElementValue &, const STQxAudioInfo &info,
                                         int64_t milliseconds)
{
    // The file is assumed to take two thirds of the PCM size. One minute at 176400 bytes per
    // second is 10584000 bytes and gives 7056000.
    return info.WFXEx.nAvgBytesPerSec * milliseconds / 1000 * 474 / 711;
}

XStr clEncoder_ALAC::ComponentVersion() const
{
    return L"ALAC " + XStr::FromUTF8(FrameCodecVersion());
}

bool clEncoder_ALAC::Begin(STQxEncoderFluid &conversion)
{
    XWaveFormat format = source_.WithoutEmptyBytes();
    // Dropping empty bytes may go below what the codec accepts, so 24 bit audio with one used byte
    // is stored as 16 bit. A source that has 8 bit from the start is not raised and fails below.
    if (format->wBitsPerSample < source_->wBitsPerSample && format->wBitsPerSample < 16)
        format.SetBitsPerSample(16);
    const uint16_t bits = format->wBitsPerSample, channels = format->nChannels;
    if (bits != 16 && bits != 24 && bits != 32)
        return FailForSampleType(L"Error Apple Lossless accepts only 16, 24 & 32 bit.");
    if (channels < 1 || channels > 8)
        return Fail(L"Error Apple Lossless does not accept this channel configuration.");
    if (source_.GetFormatTag() != FormatTag::PCM)
        return FailForSampleType(L"Error Apple Lossless accepts only PCM audio source.");

    if (!SetOutputFormat(format))
        return Fail(L"Error converting audio data.");
    if (!SetSpeakers(LosslessSpeakers(channels)))
        return false;
    const uint32_t rate = format->nSamplesPerSec;
    codec_ = OpenFrameEncoder({static_cast<int>(rate), channels, bits});
    if (!file_.Create(conversion.Destination))
        return Fail(L"Error unable to open File '" + conversion.Destination + L"' for writing.");
    writer_.emplace(M4AWriter{file_, channels, bits, rate, FrameEncoder::BlocksPerPacket});
    // The writer needs the codec's configuration before it is opened, so the codec has to exist by
    // now.
    const XMem configuration = codec_->Configuration();
    M4AWriterSetCookie(*writer_, configuration.data(), configuration.size());
    rebuffer_.Clear();
    MD5Init(md5_);
    return M4AWriterOpen(*writer_) || FailWriting();
}

bool clEncoder_ALAC::FailWriting()
{
    return Fail(L"Error Writing To File (disk full?): " + file_.Path());
}

bool clEncoder_ALAC::Encode(XAudioBlock &audio, STQxAudioBlock &block)
{
    constexpr uint32_t packetFrames = FrameEncoder::BlocksPerPacket;
    const bool verifies = options_.Contains(L"v");
    // The sum covers the audio before it is regrouped, so packet limits don't affect it.
    if (verifies)
        MD5Update(md5_, audio.Data(), audio.Used);
    rebuffer_.Append(audio);
    // Before the last block only full packets are taken. If a packet held 4096 frames, 10000
    // pending ones would give two and leave 1808, which the last block turns into a short packet.
    while (rebuffer_.PendingFrames() >= (block.Last ? 1 : packetFrames)) {
        const XAudioBlock &piece = rebuffer_.TakeFrames(packetFrames);
        if (!codec_->Encode(piece.Data(), piece.Frames(), packet_))
            return Fail(L"Error encoding Apple Lossless frame");
        if (!M4AWriterWritePacket(*writer_, packet_.data(), packet_.size(), piece.Frames()))
            return FailWriting();
    }
    if (block.Last && verifies)
        block.ActionText = L"Apple Lossless: Verifying Written File...";
    return true;
}

bool clEncoder_ALAC::End(STQxEncoderFluid &conversion)
{
    if (!writer_)
        return true;   // Begin has failed
    // The count is read before the writer is destroyed, and finishing must precede closing, as it
    // still writes to the file.
    const bool isEmpty = writer_->Frames == 0, isWritten = M4AWriterFinish(*writer_);
    writer_.reset();
    codec_.reset();
    const bool isClosed = file_.Close();
    // The file is closed even after an error, but no second message is added.
    if (conversion.Error)
        return true;
    if (isEmpty)
        return Fail(L"Error no samples.");
    if (!isWritten || !isClosed)
        return FailWriting();
    if (!options_.Contains(L"v"))
        return true;
    if (!Verify())
        return Fail(L"Error audio file failed verification '" + conversion.Destination + L"'.");
    StdReportInfo(PassedVerificationMessage, report_);
    return true;
}

// Decodes the file and compares its MD5 sum with that of the encoded audio.
bool clEncoder_ALAC::Verify()
{
    uint8_t expected[16], decoded[16];
    MD5Final(expected, md5_);
    MD5Init(md5_);
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    request.FileName = file_.Path();
    request.Flags = STDecoderOpenRequest::PrepareDecode;
    if (!decoder.CreateForFile(L"a.m4a", report_) || !decoder.Open(request))
        return false;
    // The last block may still hold audio, so it is summed up before the loop ends.
    for (STQxAudioBlock block; !block.Last;) {
        block = {};
        if (!decoder.DecodeBlock(block))
            return false;
        MD5Update(md5_, block.Data, block.Length);
    }
    MD5Final(decoded, md5_);
    return decoder.Close() && std::memcmp(expected, decoded, sizeof expected) == 0;
}
