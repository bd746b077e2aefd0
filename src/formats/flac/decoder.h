#pragma once

#include "engine/bases/decoder.h"
#include "formats/flac/stream.h"

// FLAC files, and Ogg files that hold FLAC streams.
class clDecoder_FLAC : public clDecoder
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Close(STQxEncoderFluid *conversion) override;

protected:
    const DecoderDescription &Describe() const override;
    bool ReadHeader() override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    void FillProperties(NTag &properties) override;
    XStrList ListFurtherContents() const override;
    bool PrepareToDecode() override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;

private:
    bool IsOggInput();
    bool FindMoreAudio();
    bool OpenNextLink();

    FlacStream flac_{input_, report_};
    bool isOgg_ = false;
    bool hasFurtherStreams_ = false;   // in the Ogg file
    XStrList damage_;                  // of the Ogg file, found before decoding
    std::vector<OggLink> links_;       // one entry for native files, and for streams that can't seek
    size_t link_ = 0;                  // index of the one that is being decoded
};
