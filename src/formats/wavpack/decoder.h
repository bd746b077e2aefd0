#pragma once

#include "engine/bases/ape_tagged_decoder.h"
#include "engine/bases/decoding_notices.h"
#include "engine/bases/dsd_over_pcm.h"
#include "formats/wavpack/audio_md5.h"
#include "formats/wavpack/input.h"
#include "formats/wavpack/riff_chunks.h"

// Decodes WavPack files. If a lossy file has a correction file, both are decoded together. DSD audio is
// converted to PCM or embedded in PCM (DoP).
class clDecoder_WavPack : public clApeTaggedDecoder
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;

protected:
    const DecoderDescription &Describe() const override;
    bool ReadHeader() override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    void FillProperties(NTag &properties) override;
    XStrList ListFurtherContents() const override { return originalContents_; }
    bool PrepareToDecode() override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    void CloseStream() override;

private:
    bool FindFormat();
    void ReadRiffChunks();
    bool Unpack(uint32_t &count);
    std::span<uint8_t> ToSamples(uint32_t frames);   // of unpacked_
    std::span<uint8_t> ToDoP(uint32_t frames);
    void BeginMD5();
    void AddToMD5(std::span<const uint8_t> samples);
    void CheckMD5();
    void ReportWrongAudio(const XStr &text) const;
    bool IsDSD() const { return qualifyMode_ & QMODE_DSD_AUDIO; }

    bool ignoreErrors_ = false;
    DoPChoice dop_;
    DecodingNotices notices_;

    XMediaFile correction_;
    WavPackContext context_;   // declared after the files that it reads, so that it is destroyed first
    int mode_ = 0;
    int qualifyMode_ = 0;
    bool isDoP_ = false;
    int64_t total_ = 0;   // frames of the library; -1: unknown
    RiffChunks chunks_;
    XStrList originalContents_;   // of a source that was no Wave file, such as "markers"

    std::vector<int32_t> unpacked_;
    XMem samples_;
    std::optional<AudioMD5> md5_;
};
