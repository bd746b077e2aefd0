/*
 * Declares the AIFF-specific steps of the chunk decoder, which share the format and speakers that
 * ReadFormat stores.
 */
#pragma once

#include "formats/aiff/channel_layout.h"
#include "formats/aiff/common_chunk.h"
#include "formats/chunks/chunk_decoder.h"

// Reads AIFF files and uncompressed AIFC files. Their tags are in an ID3 chunk.
class clDecoder_AIFF : public clChunkDecoder
{
public:
    clDecoder_AIFF();

protected:
    const DecoderDescription &Describe() const override;
    bool ReadFormat(const XMem &contents) override;
    bool PrepareToDecode() override;
    void ConvertSamples(XMem &samples) override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    void FillProperties(NTag &properties) override;
    XStrList ListFurtherContents() const override;
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;
    // Parses the chunks it is given and does not use common_, which describes the file being
    // decoded.
    bool StateLength(ChunkFile &chunks) const override;

private:
    CommonChunk common_;
    // Without a known layout, it leaves samples and format unchanged.
    ChannelLayout speakers_;
};
