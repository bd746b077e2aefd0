#pragma once

#include "engine/module_lookup.h"
#include "formats/chunks/chunk_decoder.h"

// What Wave and Wave64 files have in common: the format record, samples or MPEG audio behind it, and chunks
// that go with the audio into a converted file.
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
    void FillAudioInfo(STQxAudioInfo &info) override;
    void FillProperties(NTag &properties) override;
    bool PrepareToDecode() override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    void CloseStream() override { mpeg_.Destroy(); }

    // Adds the chunks that hold no tags, for the encoders of this family to write them again.
    void AddCarriedChunks(NTag &tags, const std::function<bool(const Chunk &)> &holdsTags) const;

    // Whether a fact chunk tells the length of samples, too, not only that of compressed audio.
    virtual bool TrustsFact() const { return false; }

private:
    bool IsMPEG() const;
    bool IsPlain() const;   // samples as they are
    XStr DescribeCodec() const;
    void DescribeCompressed(int64_t factFrames);   // 0: nobody has counted them
    bool OpenMPEG();
    bool DecodeMPEG(STQxAudioBlock &block);

    const wchar_t *recordKind_ = L"";
    bool isCounted_ = false;   // the length is that of a fact chunk
    clQxDecoder mpeg_;
    XMem packet_;
    STQxAudioBlock pending_;   // decoded to learn the format, not delivered yet
    int64_t skip_ = 0;         // frames between the start and the place sought
};
