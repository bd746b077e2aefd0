#pragma once

#include "engine/bases/decoder.h"
#include "engine/bases/dsd_over_pcm.h"
#include "formats/dsd/pcm_converter.h"
#include "formats/dsd/reader.h"

// Decodes DSF and DSDIFF files. The audio is converted to PCM or embedded in PCM (DoP).
class clDecoder_DSD : public clDecoder
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Set(std::wstring_view name, STModuleValue &value) override;

protected:
    const DecoderDescription &Describe() const override;
    bool ReadHeader() override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    void FillProperties(NTag &properties) override;
    XStrList ListFurtherContents() const override;
    void FillAudioInfo(STQxAudioInfo &info) override;
    bool PrepareToDecode() override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;

private:
    XWaveFormat ChooseFormat() const;
    bool BeginPCM();
    std::vector<XMem> ReadWithoutMute(int64_t count);
    std::span<uint8_t> Embed(const std::vector<XMem> &audio);

    DoPChoice dop_;
    uint32_t outputRate_ = 0;   // 0: from the settings

    DSDLayout layout_;
    DSDReader reader_{input_, layout_};
    int64_t position_ = 0;   // in bytes of a channel
    bool isDoP_ = false;
    XMem embedded_;
    DSDToPCM pcm_;
    int64_t skip_ = 0;   // frames to discard after a seek
};
