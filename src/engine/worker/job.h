#pragma once

#include "engine/worker/block_source.h"
#include "engine/worker/report_channel.h"
#include "engine/worker/run_control.h"
#include "tags/tag.h"

// One conversion: one process, one file. The output is written beside its final name, tagged there, and takes
// its place only when everything went well.
class clCoreConverterJob
{
public:
    clCoreConverterJob();
    ~clCoreConverterJob();

    int Run(int argc, const char *const *argv);   // the exit status

private:
    static constexpr std::wstring_view NoFileExtension = L".IGNORE";

    struct EffectSlot {
        ChainEffect Effect;
        clQxDSP Module;
        bool Live = false;
        bool InLoop = true;   // false once it has worked on the rendered file
    };

    bool ReadOptions(int argc, const char *const *argv);
    void PrintHeader();
    bool LoadModules();
    bool LoadEffects();
    bool ReadsSourceItself();
    bool Convert();
    bool ConvertUndecoded();
    void DescribeConversion(STDecoderOpenRequest &request);
    bool PlaceOutput();
    void AnnounceUnfinished(const XStr &path);
    bool BeginModules();
    void LogSettings() const;
    void LogFileSize(const wchar_t *when, const XStr &path) const;
    void EncodeBlocks();
    bool NextBlock(STQxAudioBlock &block);
    bool SkipRestOfInput();
    bool EncodeBlock(STQxAudioBlock &block);
    bool CutToFrames(STQxAudioBlock &block);
    void ShowProgress(int64_t positionMs);
    void ShowAction(const wchar_t *kind, const XStr &text, XStr &last);
    void EndModules();
    void FinishOutput();
    void DropOutput();
    bool PlaceFiles();
    void UseFreeName(int number);
    void NoteFlawedSource();
    void AfterConversion();
    XStrList OutputFiles();

    // Effects that need the whole audio work on a file; the live ones of their chain then do, too.
    bool RenderForEffects();
    bool RenderSource(const XStr &path);
    bool PassRendered(EffectSlot &slot, const XStr &path);
    bool PassWhole(EffectSlot &slot, const XStr &path);
    void MeasureRendered(const XStr &path);

    XStr CreateOutputBeside(const XStr &destination);
    XStr CreateTemporaryFile(const wchar_t *prefix, const XStr &extension = {}, int mode = 0600);

    bool Fail()
    {
        fluid_.Error = true;
        return false;
    }
    bool Fail(std::wstring_view message, const char *function = "QxCoreConverter");
    bool FailToOpen();
    void ReportFullDisk();
    bool HasFailed();   // also when a module reported an error and answered that all is well
    bool WritesNoFile() const;
    void Communicate(const wchar_t *stage);
    template <class Handle>
    void SetBatch(Handle &module)
    {
        STModuleValue value;
        value.Number = options_.BatchId;
        module.Set(Property::BatchID, value);
    }

    ReportChannel channel_;
    RunControl control_;
    WorkerOptions options_;
    XStr encoderOptions_;
    BlockSource source_;
    clQxEncoder encoder_;
    std::vector<std::unique_ptr<EffectSlot>> effects_;
    STQxAudioInfo sourceInfo_;
    STQxAudioInfo currentInfo_;   // as the effects leave it
    bool keepReplayGain_ = false;
    STQxEncoderFluid fluid_;
    XStr written_;   // the file beside the destination, until it takes its place
    bool writeTags_ = false;
    bool hadAudio_ = false;
    bool encodedAudio_ = false;   // the effects may leave none
    int64_t percent_ = 0;
    XStr lastInput_;
    XStr lastOutput_;
};

int CoreConverterMain(int argc, char **argv);
