#pragma once

#include "core/threads/events.h"
#include "engine/bases/decoder.h"
#include "formats/external/audio_header.h"
#include "formats/external/ffmpeg_process.h"
#include "formats/external/stated_end.h"

#include <optional>

// Decodes all other formats with the program ffmpeg. APE, ID3 and Matroska tags are read and written by our
// own code, and tags of ASF files are read by it. The tags of other formats come from ffmpeg's messages.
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
    XStrList ListFurtherContents() const override;
    void FillAudioInfo(STQxAudioInfo &info) override;
    bool PrepareToDecode() override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    void CloseStream() override { process_.reset(); }
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;

private:
    void SetLength(int64_t durationMs, int32_t bitRate);
    void FindEnd();
    bool HasDamagedStructure();
    bool Start(double seconds);
    bool LacksAudio();
    void AppendHiddenSamples(size_t &length);
    const XStr &OriginalPath(const XStr &path) const;
    void WriteStdTags(XFile &file, const NTag &tags, const XStrList &removed) const;

    XEvent quit_;
    bool wantsBest_ = false;   // samples that exceed the range of integers must not be clipped
    XStr copiedFile_;          // the original, if the file to be tagged is a temporary copy
    FFmpegProcess::Setup setup_;
    std::optional<AudioHeader> header_;
    std::optional<FFmpegProcess> process_;   // not started if the header suffices
    std::optional<StatedEnd> statedEnd_;
    int64_t fileSize_ = 0;
    bool hasTimedLyrics_ = false;
    int64_t framesToSkip_ = 0;
    bool isAtStart_ = false;   // ffmpeg was started at the start of the file, and nothing was read yet
    XMem buffer_;
};
