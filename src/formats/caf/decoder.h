#pragma once

#include "engine/bases/decoder.h"
#include "formats/caf/handler.h"

#include <optional>

// Core Audio Format. Only linear PCM is decoded; of other files the tags and the description are read.
class clDecoder_CAF : public clDecoder
{
protected:
    const DecoderDescription &Describe() const override;
    bool ReadHeader() override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    void FillProperties(NTag &properties) override;
    void FillAudioInfo(STQxAudioInfo &info) override;
    bool PrepareToDecode() override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;

private:
    bool IsPCM() const { return handler_->FormatId == "lpcm"; }
    bool EditInfo(const XStr &path, const std::function<void(NTag &)> &change) const;

    std::optional<clCAFHandler> handler_;
    int64_t audioBegin_ = 0;
    int64_t audioBytes_ = 0;
    int64_t next_ = 0;   // frame
    XMem buffer_;
};
