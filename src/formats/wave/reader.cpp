/*
 * Turns the format record and the chunks of a file into a description of the stream, then delivers
 * its audio. ReadFormat fills stored_ and guesses a float scale, which ReadHeader checks against
 * the samples before it settles format and length. Uncompressed audio is decoded by the base
 * class, MPEG audio by mpeg_, which PrepareToDecode has to open before Decode. StateLength and
 * AddCarriedChunks serve changes and conversions of the file.
 */
#include "formats/wave/reader.h"

#include "audio/audio_texts.h"
#include "core/byte_order.h"
#include "formats/wave/carried_chunks.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace
{

// Limits the total size of the chunks that are passed on to the encoder, since they are kept in memory.
constexpr uint64_t MaxCarriedBytes = 16 << 20;

const wchar_t *DescribeRecord(const XWaveFormat &format, size_t size)
{
    if (format.IsExtensible())
        return L"Wave Format Extensible";
    if (size >= 18)
        return L"Wave Format Extended";
    return size == 14 ? L"Wave Format" : size == 16 ? L"Wave Format PCM" : L"Invalid";
}

// Returns the size of a stored sample, which may have more bytes than its bits need. Since many files state a
// wrong block alignment, it is ignored if the byte rate confirms the smaller size.
uint16_t FindStoredBits(const XWaveFormat &format, const XMem &record)
{
    constexpr uint32_t maxBytes = 8;
    const uint32_t channels = format->nChannels, needed = (format->wBitsPerSample + 7u) / 8;
    // The record needs at least 14 bytes here, which ReadFormat has checked. Example: 2 channels
    // of 20 bits need 3 bytes each, but a block alignment of 8 gives 4. The result is 32 bits,
    // unless the byte rate is 6 times the sample rate; then it is 24.
    const uint32_t byteRate = ReadLittleEndian(&record[8]), frameBytes = ReadLittleEndian(&record[12], 2);
    const bool isWider = channels > 0 && frameBytes % channels == 0 && frameBytes > needed * channels &&
                         frameBytes <= maxBytes * channels &&
                         byteRate != needed * channels * format->nSamplesPerSec;
    return static_cast<uint16_t>((isWider ? frameBytes / channels : needed) * 8);
}

// An old editor has stored floats as if they were integers. Returns their full scale if the samples may be
// such floats, otherwise 0.
float FullScaleOfFloats(const XWaveFormat &format, const XMem &record)
{
    constexpr uint8_t mark[] = {2, 0, 1, 0};   // the size of the extra bytes, and these
    constexpr size_t markStart = 16;
    // Both cases need 4 bytes per sample. 24 bits give the scale 8388608, and 32 bits give 32768
    // if the record has exactly 20 bytes and ends with the mark. Integers can have such records
    // too, so HoldsScaledFloats has the last word.
    const bool hasWideSamples = ReadLittleEndian(&record[12], 2) == 4u * format->nChannels;
    if (format->wFormatTag != FormatTag::PCM || !hasWideSamples)
        return 0;
    if (format->wBitsPerSample == 24)
        return 1 << 23;
    const bool isMarked = record.size() == markStart + sizeof mark &&
                          std::equal(std::begin(mark), std::end(mark), record.begin() + markStart);
    return format->wBitsPerSample == 32 && isMarked ? 1 << 15 : 0;
}

}   // namespace

bool clWaveReader::IsMPEG() const
{
    const uint16_t tag = stored_.GetFormatTag();
    return tag == FormatTag::MPEG || tag == FormatTag::MP3;
}

bool clWaveReader::IsUncompressed() const
{
    const uint16_t tag = stored_.GetFormatTag();
    return tag == FormatTag::PCM || tag == FormatTag::Float;
}

XStr clWaveReader::DescribeCodec() const
{
    switch (stored_.GetFormatTag()) {
    case FormatTag::PCM:
        return L"PCM";
    case FormatTag::Float:
        return L"IEEE Float";
    case FormatTag::MPEG:
        return L"MPEG-1 Layer 1 or 2";
    case FormatTag::MP3:
        return L"MPEG-1 Layer 3";
    default:
        return L"Unknown ACM ID: " + XStr::FromInt64(stored_.GetFormatTag());
    }
}

bool clWaveReader::ReadFormat(const XMem &contents)
{
    if (contents.size() < 14)
        return Fail(L"Error 'fmt ' chunk is a bad size.", "ReadFormat");
    stored_.SetSized(contents.data(), contents.size());
    recordKind_ = DescribeRecord(stored_, contents.size());
    // This has to come before the stored size is corrected below, which can turn 24 bits in 4
    // bytes into 32 and hide the case of 24 bits.
    fullScale_ = FullScaleOfFloats(stored_, contents);
    if (stored_.GetFormatTag() == FormatTag::PCM)
        if (const uint16_t bits = FindStoredBits(stored_, contents); bits != stored_->wBitsPerSample)
            stored_.SetValidBits(stored_.ValidBits(), bits);
    return true;
}

bool clWaveReader::ReadHeader()
{
    if (!clChunkDecoder::ReadHeader())
        return false;
    if (fullScale_ > 0 && !HoldsScaledFloats())
        fullScale_ = 0;
    if (fullScale_ > 0) {
        stored_.SetPCM(stored_->nChannels, stored_->nSamplesPerSec, 32);
        stored_.SetFormatTag(FormatTag::Float);
        stream_.Format = stored_;
    }
    int64_t factFrames = 0;
    const Chunk *fact = streamed_ ? nullptr : chunks_.Find("fact");
    if (XMem contents; fact && fact->Length >= 4 && chunks_.Read(*fact, contents)) {
        uint32_t frames;
        std::memcpy(&frames, contents.data(), sizeof frames);
        factFrames = frames;
    }
    // Has to come before the count of the fact chunk is applied, since it derives the frames from
    // the byte rate, and a stated count takes precedence.
    if (!IsUncompressed())
        DescribeCompressed(factFrames);
    hasFactLength_ = factFrames != 0 && (!IsUncompressed() || TrustsFact());
    if (hasFactLength_)
        stream_.Frames = factFrames;
    stream_.AreFramesEstimated = hasFactLength_ || !IsUncompressed();
    return true;
}

// If these are integers, the quiet ones are far too small as floats, or none at all.
bool clWaveReader::HoldsScaledFloats()
{
    XMem bytes;
    bool hasSound = false;
    if (!input_.CanSeek() || !SeekAudio(0))
        return false;
    while (!hasSound && ReadAudio(bytes, BlockBytes) && !bytes.empty()) {
        for (size_t at = 0; at + sizeof(float) <= bytes.size(); at += sizeof(float)) {
            float sample;
            std::memcpy(&sample, &bytes[at], sizeof sample);
            // An integer 1 read as a float is about 1.4e-45 and fails the lower limit. The negated
            // comparison also rejects NaN. Zeros prove nothing, so silent blocks are passed over,
            // and a file of pure silence gives false.
            const float level = std::abs(sample) / fullScale_;
            if (sample != 0 && !(level > 1e-30F && level < 100))
                return false;
            hasSound |= sample != 0;
        }
    }
    return hasSound;
}

void clWaveReader::ConvertSamples(XMem &samples)
{
    // Scales in place, for example 16384 to 0.5 with the full scale 32768. With fullScale_ 0 the
    // loop does not run.
    for (size_t at = 0; fullScale_ > 0 && at + sizeof(float) <= samples.size(); at += sizeof(float)) {
        float sample;
        std::memcpy(&sample, &samples[at], sizeof sample);
        sample /= fullScale_;
        std::memcpy(&samples[at], &sample, sizeof sample);
    }
}

// Only the fact chunk states the number of frames.
bool clWaveReader::StateLength(ChunkFile &chunks) const
{
    const int64_t fact = chunks.IndexOf("fact");
    const Chunk *const format = chunks.Find(layout_.FormatChunk), *const audio =
                                                                      chunks.Find(layout_.SoundChunk);
    XMem record, frames;
    if (fact < 0)
        return true;
    if (!chunks.Read(*format, record) || record.size() < 14)
        return false;
    XWaveFormat stored;
    stored.SetSized(record.data(), record.size());
    constexpr uint16_t tags[] = {FormatTag::PCM, FormatTag::Float, FormatTag::ALaw, FormatTag::MuLaw};
    const uint32_t frameBytes = ReadLittleEndian(&record[12], 2);
    if (std::ranges::count(tags, stored.GetFormatTag()) == 0 || frameBytes == 0)
        return false;
    // 40000 bytes of audio with 4 bytes per frame give 10000. The count keeps the width of the old
    // chunk up to 8 bytes, and anything behind it is dropped.
    AppendLittleEndian(frames, audio->Length / frameBytes, std::min<size_t>(chunks.Chunks[fact].Length, 8));
    chunks.Replace(fact, chunks.Make("fact", frames));
    return true;
}

void clWaveReader::DescribeCompressed(int64_t factFrames)
{
    const int64_t rate = stored_->nSamplesPerSec;
    const uint16_t bits = std::max<uint16_t>(stored_->wBitsPerSample, 16);
    stream_.Format.SetPCM(stored_->nChannels, stored_->nSamplesPerSec, bits);
    // Example: 480000 bytes for 1440000 frames at 48000 Hz give 16000 bytes per second, thus
    // 128000 bits. The limit keeps the product with 8 within the 32-bit bit rate.
    if (stored_->nAvgBytesPerSec <= 1 && factFrames) {   // some programs omit the bit rate
        constexpr int64_t maxRate = INT32_MAX / 8;
        stored_.SetAvgBytesPerSec(static_cast<uint32_t>(std::min(audioBytes_ * rate / factFrames, maxRate)));
        stream_.BitRate = static_cast<int32_t>(stored_->nAvgBytesPerSec * 8);
    }
    // Without a usable byte rate the length is unknown, written as -1. Otherwise it comes from the
    // duration: 30000 ms at 48000 Hz give 1440000 frames.
    if (stored_->nAvgBytesPerSec <= 1)
        stream_.Frames = -1;
    else if (stream_.Frames >= 0)
        stream_.Frames = stored_.BytesToMS(audioBytes_) * rate / 1000;
}

void clWaveReader::FillAudioInfo(STQxAudioInfo &info)
{
    clChunkDecoder::FillAudioInfo(info);
    if (!IsUncompressed())
        info.FileSize = audioBytes_;
}

void clWaveReader::FillProperties(NTag &properties)
{
    const uint16_t tag = stored_.GetFormatTag();
    properties.Add(L"Audio Quality", stored_.GetAudioQualityName());
    properties.Add(L"Encoder Settings", DescribeCodec());
    properties.Add(L"Wave Header", recordKind_);
    properties.Add(L"Channel Mapping", FormatSpeakers(stored_));
    if (!streamed_)
        properties.Add(L"Riff Chunks", ListChunks());
    AddCommonProperties(properties, IsUncompressed() || tag == FormatTag::ADPCM);
    if (!IsUncompressed() && !hasFactLength_)
        properties.RemoveByName(L"Sample Count");   // it is unknown
}

void clWaveReader::AddCarriedChunks(NTag &tags, const std::function<bool(const Chunk &)> &holdsTags) const
{
    uint64_t carried = 0;
    int number = 0;
    for (const Chunk &chunk : chunks_.Chunks) {
        if (!IsCarried(chunks_, chunk) || holdsTags(chunk))
            continue;
        XMem contents;
        // The format and sound chunks are passed on with their id alone. They mark positions, so
        // that the writer can tell which chunks stood before the audio and which after it.
        if (!chunks_.Is(chunk, layout_.FormatChunk) && !chunks_.Is(chunk, layout_.SoundChunk)) {
            // The difference can't wrap, since the carried size never exceeds the limit. Smaller
            // chunks after a skipped one may still fit.
            if (chunk.Length > MaxCarriedBytes - carried) {
                ReportDamage(L"The chunk '" + chunk.Name() + L"' is too large to be carried over.",
                             "ReadIDTags");
                continue;
            }
            if (!chunks_.Read(chunk, contents))
                continue;
            carried += chunk.Length;
        }
        std::string id = chunk.Id.substr(0, 4);
        if (id == "list")   // in Wave64 files, for example for the labels of cue points
            id = "LIST";
        contents.insert(contents.begin(), id.begin(), id.end());
        // The number grows only for chunks that are really added, because the writer stops at the
        // first number it doesn't find.
        tags.AddData(CarriedChunk + XStr::FromInt64(++number), std::move(contents));
    }
}

bool clWaveReader::PrepareToDecode()
{
    if (IsMPEG()) {
        // The first block is decoded here because it shows the real format of the output. Decode
        // hands it out first, so no audio is lost. An empty block leaves the format that
        // DescribeCompressed has assumed.
        if (!OpenMPEG() || !DecodeMPEG(pending_))
            return false;
        if (pending_.Length)
            stream_.Format = pending_.Info;
        return true;
    }
    if (!IsUncompressed())
        return Fail(L"Error Cannot Create Wave Decoder (" + DescribeCodec() + L")?", "PrepareToDecodeAudio");
    return clChunkDecoder::PrepareToDecode();
}

bool clWaveReader::Decode(STQxAudioBlock &block)
{
    if (!IsMPEG())
        return clChunkDecoder::Decode(block);
    // The exchange empties pending_, so the block goes out once. An empty block that isn't the
    // last, as after a seek, leads to new decoding.
    block = std::exchange(pending_, {});
    return block.Length || block.Last || DecodeMPEG(block);
}

bool clWaveReader::Seek(int64_t frame)
{
    if (!IsMPEG())
        return clChunkDecoder::Seek(frame);
    // Frames of MPEG audio depend on those before them, so only decoding from the start is exact.
    pending_ = {};
    // DecodeMPEG discards this many frames, so a seek takes longer the further it goes.
    skip_ = frame;
    return OpenMPEG();
}

bool clWaveReader::OpenMPEG()
{
    STDecoderOpenRequest packets;
    packets.Flags = STDecoderOpenRequest::ExternalPackets;
    if (!SeekAudio(0))
        return false;
    if (!LoadDecoderForFile(L"abc.mp3", mpeg_, report_))
        return Fail(L"Error loading MP3 Sub-Decoder", "PrepareToDecodeAudio");
    return mpeg_.Open(packets) || Fail(L"Error opening external Decoder.", "InitializeExternalDecoder");
}

// Feeds the decoder until it returns audio, or until the end of the chunk.
bool clWaveReader::DecodeMPEG(STQxAudioBlock &block)
{
    do {
        if (!ReadAudio(packet_, BlockBytes))
            return false;
        // The decoder gets and returns its data in the same block, so the end is remembered here
        // and set again after the call.
        const bool last = packet_.empty() || IsAudioRead();
        block = {};
        block.Data = packet_.data();
        block.Length = static_cast<uint32_t>(packet_.size());
        block.Last = last;
        if (!mpeg_.DecodeBlock(block))
            return Fail(L"Error decoding audio with external Decoder.", "ExternalDecodeData");
        block.Last = last;
        const uint32_t frameBytes = XWaveFormat(block.Info)->nBlockAlign;
        // With 3000 frames to skip and blocks of 1152, two blocks vanish and the third loses 696,
        // which leaves 456. A block that loses everything has the length 0, so the loop goes on
        // unless it is the last.
        const auto skipped = static_cast<uint32_t>(std::min<int64_t>(skip_, block.Length / frameBytes));
        skip_ -= skipped;
        block.Data += skipped * frameBytes;
        block.Length -= skipped * frameBytes;
    } while (block.Length == 0 && !block.Last);
    return true;
}
