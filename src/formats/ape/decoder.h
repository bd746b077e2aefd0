/*
 * Declares the Monkey's Audio decoder, whose overrides share one reader that exists from
 * ReadHeader to CloseStream.
 */
#pragma once

#include "engine/bases/ape_tagged_decoder.h"
#include "engine/bases/decoding_notices.h"
#include "formats/ape/reader.h"

#include <optional>

class clDecoder_APE : public clApeTaggedDecoder
{
protected:
    const DecoderDescription &Describe() const override;
    bool ReadHeader() override;
    void FillProperties(NTag &properties) override;
    XStrList ListFurtherContents() const override;
    bool PrepareToDecode() override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    void CloseStream() override;

private:
    bool ignoreErrors_ = false;
    DecodingNotices notices_;
    std::optional<ApeReader> ape_;
    /* Decode returns a pointer into this buffer, so its samples last only until the next call. */
    XMem samples_;
};
