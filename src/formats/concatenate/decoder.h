#pragma once

#include "audio/format_converter.h"
#include "engine/module_lookup.h"

// Decodes the files of a join list (engine/join_list.h) as one stream, with the format and the tags of the
// first file.
class clDecoder_Concat : public DecoderModule
{
public:
    void SetReport(const STNStdReport &report) { report_ = report; }

    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool Open(STDecoderOpenRequest &request) override;
    bool Close(STQxEncoderFluid *conversion) override;
    bool DecodeBlock(STQxAudioBlock &block) override;
    bool SetPosition(int64_t frame) override;
    bool DeleteATag(const XStr &, const XStrList &) override { return false; }

private:
    bool ReadList(const XStr &path);
    bool LoadDecoder(const XStr &path, clQxDecoder &decoder, const STNStdReport &report);
    // Returns the length of all files but the first in milliseconds. The tags of the first lose a gain that
    // the others don't have.
    int64_t ExamineFurtherFiles(STDecoderOpenRequest &first);
    void AddFurtherContents(clQxDecoder &file);
    bool OpenFile(size_t index, STDecoderOpenRequest &request);
    bool OpenNextFile();
    bool DecodeCurrentFile(STQxAudioBlock &block);
    bool Convert(STQxAudioBlock &block);
    bool Fail(std::wstring_view message, const char *function) const;

    STNStdReport report_;
    std::vector<std::pair<XStr, STModuleValue>> settings_;   // for the decoders of the files
    XStrList files_;
    XStrList furtherContents_;        // of all files
    std::optional<size_t> current_;   // index in files_; not set unless prepared to decode
    clQxDecoder inner_;
    bool advance_ = false;   // the current file has ended, and another follows
    int64_t finishedMs_ = 0;
    int64_t currentMs_ = 0;
    XWaveFormat sourceFormat_;
    XWaveFormat targetFormat_;
    std::optional<XAudioFormatConverter> converter_;   // set while the two formats differ
    XStr conversionOptions_;
};
