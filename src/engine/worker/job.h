#pragma once

#include "engine/effect_context.h"
#include "engine/lost_fields.h"
#include "engine/worker/block_source.h"
#include "engine/worker/conversion_output.h"
#include "engine/worker/effect_rendering.h"
#include "tags/tag.h"

// The conversion of one file, which is all that a worker process does.
class clCoreConverterJob
{
public:
    clCoreConverterJob();

    int Run(int argc, const char *const *argv);   // the exit status

private:
    bool ReadOptions(int argc, const char *const *argv);
    void PrintHeader();
    bool LoadModules();
    bool LoadEffects();
    bool LoadEffect(const ChainEffect &listed, size_t place);
    void AnnounceEncodedChannels();
    void FindEffectsInFloat();
    bool KeepPeaks();
    bool WillChangeSamples();
    bool Convert();
    bool ConvertUndecoded();
    void CheckEndOfCopiedSource();
    void RemoveCopy();
    bool CopySource();
    void FillConversion(STDecoderOpenRequest &request);
    bool BeginModules();
    void DropMovedMarkers();
    void LogSettings() const;
    void EncodeBlocks();
    bool NextBlock(STQxAudioBlock &block);
    bool SkipRestOfInput();
    bool EncodeBlock(STQxAudioBlock &block);
    bool CutToFrames(STQxAudioBlock &block);
    void ShowProgress(int64_t positionMs);
    void ShowEncoded(int64_t percent);
    void ShowPercent(int64_t percent);   // of the whole conversion
    void ShowAction(WorkerStatus status, const XStr &text, XStr &last);
    void EndModules();
    NTag OutputTags() const;
    void FinishOutput();
    bool HasClipped();
    bool HasClippedSource();
    bool HasExactSource() const;
    bool HasClippedByEffects();
    void FindReducedAudio();
    bool ReplacesMoreAudio() const;
    bool CheckFurtherContents(const XStrList &carried);
    void WarnAboutMissingContents();
    void CheckFields();
    XStrList ReportLostFields(const XStr &output, NTag tags, LostFields wanted);
    bool ExpectsFields(const XStr &output) const;
    void CheckFieldsOfJoinedFiles(const XStr &output);
    bool WillDeleteSource();   // after this conversion or at the end of the batch
    void SetWhySourceIsKept();
    void ReportIncompleteSource();
    void AfterConversion();
    void CheckFolderCover(const XStr &output);
    XStrList ListNamedOutputs() const;

    bool RenderForEffects();

    bool Fail()
    {
        conversion_.Error = true;
        return false;
    }
    bool Fail(std::wstring_view message, const char *function = "QxCoreConverter");
    bool FailToOpen();
    // Also counts the errors that modules have reported, since they may still return success. Returns whether
    // there was any error.
    bool UpdateError();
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
    RunningEffects effects_;
    // The effects that get floating-point samples, so that those above full scale reach the last of them.
    size_t floatBegin_ = 0;
    size_t floatEnd_ = 0;
    bool decodesForEffects_ = false;   // to floating point, though the encoder needs no more than usual
    STQxAudioInfo sourceInfo_;
    STQxAudioInfo currentInfo_;   // after the effects
    bool keepReplayGain_ = false;
    STQxEncoderFluid conversion_;
    ConversionOutput output_;
    XStrList missingContents_;   // what the source has and the output lacks, except audio
    bool writeTags_ = false;
    bool encodedAudio_ = false;   // false if the effects removed all
    int64_t percent_ = 0;
    int64_t renderedPercent_ = 0;     // the share that was done for effects before the encoding began
    ProgressCallback showEncoding_;   // for encoders with EncodesAtEnd
    bool encodesAtEnd_ = false;
    XStr lastInputText_;
    XStr lastOutputText_;
};

int CoreConverterMain(int argc, char **argv);
