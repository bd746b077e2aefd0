#pragma once

#include "core/threads/events.h"
#include "engine/bases/decoder.h"
#include "formats/external/ffmpeg_process.h"

#include <optional>

// The formats that have no reader of their own: the program ffmpeg decodes them. Their tags are read and
// written here where they are APE, ID3 or Matroska tags, and read from ASF files; of the others ffmpeg tells
// what it finds.
class clDecoder_FFmpeg : public clDecoder
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool Open(STDecoderOpenRequest &request) override;

protected:
    const DecoderDescription &Describe() const override;
    bool ReadHeader() override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    void FillProperties(NTag &properties) override;
    void FillAudioInfo(STQxAudioInfo &info) override;
    bool PrepareToDecode() override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    void CloseStream() override { process_.reset(); }
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;

private:
    bool Start(double seconds);
    bool LacksAudio() const;
    const XStr &OwnName(const XStr &path) const;
    void WriteStdTags(XFile &file, const NTag &tags, const XStrList &removed) const;

    XEvent quit_;
    XStr copiedFile_;   // of which the file to be tagged is a copy
    FFmpegProcess::Setup setup_;
    std::optional<FFmpegProcess> process_;
    bool wantsTags_ = false;
    NTag matroskaTags_;
    int64_t fileSize_ = 0;
    int64_t framesToSkip_ = 0;
    bool isAtStart_ = false;   // nothing has been read of a run that began with the file
    XMem buffer_;
};
