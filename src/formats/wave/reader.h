#pragma once

#include "engine/module_lookup.h"
#include "formats/chunks/chunk_decoder.h"

// The base of the decoders for Wave and Wave64. Both have the same format record, hold samples or MPEG audio,
// and may have chunks of other programs, which conversions keep.
class clWaveReader : public clChunkDecoder
{
protected:
    using clChunkDecoder::clChunkDecoder;

    static constexpr wchar_t PropertyElements[] =
        L"Audio Quality\rChannel Mapping\rEncoder Settings\rWave Header\rRiff Chunks\rSample Count\rGapless\r"
        L"ID Tag\rContains";
    static constexpr wchar_t DefaultPropertyElements[] = L"Audio Quality\rEncoder Settings\rContains";

    bool ReadHeader() override;
    bool ReadFormat(const XMem &contents) override;
    void ConvertSamples(XMem &samples) override;
    void FillAudioInfo(STQxAudioInfo &info) override;
    void FillProperties(NTag &properties) override;
    bool PrepareToDecode() override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    void CloseStream() override { mpeg_.Destroy(); }
    bool StateLength(ChunkFile &chunks) const override;

    // Adds the chunks that hold no tags to "tags", so that the encoders for these formats can write them
    // again.
    void AddCarriedChunks(NTag &tags, const std::function<bool(const Chunk &)> &holdsTags) const;

    // Whether the length in a fact chunk is used for uncompressed samples, too.
    virtual bool TrustsFact() const { return false; }

private:
    bool IsMPEG() const;
    bool IsUncompressed() const;
    XStr DescribeCodec() const;
    void DescribeCompressed(int64_t factFrames);   // 0: unknown
    bool HoldsScaledFloats();
    bool OpenMPEG();
    bool DecodeMPEG(STQxAudioBlock &block);

    const wchar_t *recordKind_ = L"";
    bool hasFactLength_ = false;
    float fullScale_ = 0;   // of floats that are not stored with 1; otherwise 0
    clQxDecoder mpeg_;
    XMem packet_;
    STQxAudioBlock pending_;   // the first block, which was decoded to find the format
    int64_t skip_ = 0;         // frames to discard after a seek
};
