#pragma once

#include "engine/bases/decoder.h"
#include "formats/caf/handler.h"
#include "tags/pending_edit.h"

#include <optional>

// Reads Core Audio Format files. Only linear PCM can be decoded; for other files, tags and properties are
// available.
class clDecoder_CAF : public clDecoder
{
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
    bool IsPCM() const { return handler_->FormatId == "lpcm"; }
    // Changes the entries of the information chunk, and lets "changeAfter" edit the tags after the chunks.
    bool EditInfo(const XStr &path, const std::function<void(NTag &)> &change,
                  const std::function<bool(PendingEdit &)> &changeAfter) const;

    std::optional<clCAFHandler> handler_;
    int64_t audioStart_ = 0;   // offset
    int64_t audioBytes_ = 0;
    int64_t position_ = 0;   // frames
    XMem buffer_;
};
