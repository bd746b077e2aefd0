#pragma once

#include "cdrip/rip_results.h"
#include "core/files/files.h"
#include "core/files/placement.h"
#include "metadata/disc_metadata.h"
#include "tags/tag.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <optional>

// Tags that the window and the rip both read and write.
class SharedTag
{
public:
    NTag Get() const
    {
        return Read([](const NTag &tag) { return tag; });
    }
    XStr GetValue(std::wstring_view name) const
    {
        return Read([name](const NTag &tag) { return tag.GetValue(name); });
    }
    void Set(NTag tag)
    {
        Edit([&tag](NTag &own) { own = std::move(tag); });
    }
    void SetValue(std::wstring_view name, std::wstring_view value)
    {
        Edit([=](NTag &tag) { tag.SetValue(name, value); });
    }

    // These call the function while the lock is held, and return its result.
    template <class Function>
    std::invoke_result_t<Function, const NTag &> Read(Function function) const
    {
        const std::lock_guard lock(mutex_);
        return function(tag_);
    }
    template <class Function>
    std::invoke_result_t<Function, NTag &> Edit(Function function)
    {
        const std::lock_guard lock(mutex_);
        return function(tag_);
    }

private:
    mutable std::mutex mutex_;   // guards the tag
    NTag tag_;
};

constexpr const wchar_t *DeemphasisEffect = L"Audio CD - De-emphasis";

// Whether the encoder writes one file for all tracks that are ripped together.
inline bool IsCueImageEncoder(const XStr &name)
{
    return name.Equals(L"[CUE Single File Image]", true);
}

// One output of a track. The window sets the first group of members before a rip; the rip sets the others.
struct STTrackEncoder {
    // Ends with NoFileExtension if the encoder writes no file. After the rip, this is where the file is.
    XFileName OutputName;
    XStr Encoder;
    XStr EncoderArgs = {};
    XStr DSPEffects = {};
    ReplaceableFiles Replaceable = {};   // existing files that the user agreed to replace
    XStrList Companions = {};            // paths of correction files of this or an older output
    size_t EncoderIndex = 0;             // in the profile; the outputs of one encoder are a batch
    // The track that the existing file holds. Its own output gets another name.
    const struct STCDTrack *RenamedTrack = nullptr;
    // The result of the rip that has left the existing file, if it is known. A rip with more faults does not
    // replace the file if it still has that audio.
    std::optional<XStr> EarlierResult = {};
    RippedAudio EarlierAudio = {};
    bool IsEarlierFileUnchanged = false;   // since this disc was ripped to it
    bool IsEarlierResultTagged = false;    // it is from the tags of the file, as when the cache was lost
    XStr Folder = {};                      // the chosen one; the file can be elsewhere if its name was typed
    XFileName OlderFile = {};              // of the track, with the name from before its title was corrected
    // Unchanged files of earlier rips of the track, which stay beside the new one. They can be better.
    std::vector<RippedFile> RemainingFiles = {};
    // If the encoder makes an image: the existing one with its name, unless that lacks some of the tracks.
    XFileName ExistingImage = {};
    bool WasBetterInImage = false;   // the track in that one

    XStr WorkerEffects = {};        // those that the worker applies, with what the encoder requires
    XFileName TemporaryName = {};   // where the worker writes; empty when it writes to OutputName
    uint32_t GapFrames = 0;         // of the audio before track 1 that this output starts with
    bool HasFile = false;           // the worker has written a file, and no effect has removed it
    bool IsComplete = false;
    RippedAudio Audio = {};
    bool KeepsEarlierFile = false;   // since it is better than this rip
    bool IsMissing = false;          // the track has failed or was skipped, until the window has noted that

    // Whether an existing file, which this output may replace, is still there.
    bool HasEarlierFile() const { return Replaceable.Contains(OutputName); }
    // Where the file of an earlier rip is if this output replaces it. An image has no OutputName.
    const XFileName &EarlierPath() const { return IsCueImage() ? ExistingImage : OutputName; }
    // The file that the track has if this rip writes none. May be empty.
    XFileName RemainingFile() const
    {
        return OlderFile.IsEmpty() && HasEarlierFile() ? OutputName : OlderFile;
    }
    bool HasRemainingFile() const { return !RemainingFile().IsEmpty(); }
    bool IsEarlierFileFaulty() const
    {
        return EarlierResult && ParseRipResultText(*EarlierResult).IsUnreliable();
    }
    bool IsCueImage() const { return IsCueImageEncoder(Encoder); }
    // Whether the rip has left a file with this track. That of an image is written for all tracks together.
    bool WasWritten() const { return IsComplete && (HasFile || IsCueImage()); }
    // Whether the encoder only reads the audio, as "Test Conversion" does.
    bool IsTest() const { return !IsCueImage() && !OutputName.StartsWith(L"/"); }
    bool IsDeemphasized() const { return DSPEffects.Contains(DeemphasisEffect); }
};

// An existing file that an earlier rip has written for an output of the profile. It belongs to the playlist
// and to the album's loudness of the current rip, too.
struct STEarlierOutput {
    XFileName Path;
    size_t EncoderIndex = 0;
    bool IsOfOtherDisc = false;   // it only has the name of the output, and does not belong to the album
    bool IsUnchanged = false;     // since this disc was ripped to it

    bool IsInAlbum(size_t encoderIndex) const { return EncoderIndex == encoderIndex && !IsOfOtherDisc; }
};

enum class TrackStatus : int32_t {
    Idle,
    Queued,
    Cancelling,
    Ripping,
    Complete,
    Error,
    FirstPass,
    SecondPass,
    UltraPasses,
    ReReading,
    Encoding,
    Playing,
};

// Returns whether the drive is reading a track with this status.
bool IsBeingRead(TrackStatus status);

// PCRipDone holds the percentage in its lowest byte, and these values in the upper 24 bits. While a track is
// playing, the upper 24 bits hold the time in milliseconds.
namespace RipProgress
{
constexpr int32_t PercentMask = 0xFF;
constexpr int UltraPassShift = 16;   // TrackStatus::UltraPasses: the number of the pass, 8 bits
constexpr int32_t UltraFoundBadFrames = 1 << 24;
constexpr int OpenFramesShift = 8;   // TrackStatus::ReReading: how many frames still differ, 20 bits
constexpr int32_t OpenFramesMask = 0xFFFFF;
constexpr int32_t GaveUp = 1 << 28;   // some frames are unrecoverable
}   // namespace RipProgress

// The audio before track 1 is shown as a track of its own if it has at least this many frames.
constexpr uint32_t MinHiddenTrackFrames = 300;

// The record of one track. The window, the rip and the preview share it.
struct STCDTrack {
    enum Type : int32_t { Audio = 1, Data = 2 };

    // Constant after the window has received the disc.
    Type TrackType = Audio;
    int32_t TrackNumber = 0;   // 0: the hidden track before the first one
    uint32_t StartLBAAddress = 0;
    uint32_t EndLBAAddress = 0;   // the first frame after the track
    bool Preemphasis = false;
    uint32_t GapFrames = 0;   // of audio before the disc's first track; an image of the disc contains them

    SharedTag MetaData;
    // While a rip is running, only the rip uses these two. Tracks that are not ripped can have earlier
    // outputs, too.
    std::vector<STTrackEncoder> lstTrackEncoders;
    std::vector<STEarlierOutput> lstEarlierOutputs;
    // What the previous rip left, set when the track is queued. The results are restored if this rip writes
    // no file, and the earlier one is still there or had failed.
    NTag EarlierResults;
    std::vector<RippedFile> EarlierRips;   // in all formats and folders, the newest first

    std::atomic<TrackStatus> Status = TrackStatus::Idle;
    std::atomic<bool> RippingOrRipped = false;          // set when the track is queued
    bool IsMarkHidden = false;                          // by HideMark
    std::atomic<bool> ThisTrackUserCancelled = false;   // makes the rip skip the track
    std::atomic<uint32_t> LastRipCRC = 0;               // the checksum of the previous rip; 0: none
    // The CPU slot, counted from 1. 0: not shown. Negative: the number of encoders that share the track.
    std::atomic<int32_t> EncodingOnCPU = 0;
    std::atomic<int32_t> PCRipDone = 0;        // the percentage read, and more: see RipProgress
    std::atomic<int32_t> PCEncodeDone = 0;     // the percentage encoded
    std::atomic<bool> StatusChanged = false;   // set by every change that the window has to show

    uint32_t Frames() const { return EndLBAAddress > StartLBAAddress ? EndLBAAddress - StartLBAAddress : 0; }
    XStr Name() const { return XStr::Printf(L"Track %d", TrackNumber); }
    // Whether the last rip of the track has succeeded without being meant to leave a file.
    bool WasOnlyTested() const
    {
        return Status == TrackStatus::Complete && lstEarlierOutputs.empty() &&
               std::ranges::all_of(lstTrackEncoders, &STTrackEncoder::IsTest);
    }
    bool IsDeemphasized() const
    {
        return std::ranges::any_of(lstTrackEncoders, &STTrackEncoder::IsDeemphasized);
    }
    // Returns the metadata that a rip writes, sorted by name. The size of a picture stands for its data,
    // since another cover hardly ever has the same.
    XStr WrittenFields() const;
    // Changes the status unless the track is being cancelled.
    void AdvanceStatus(TrackStatus status);
    // Sets a field of this record, and StatusChanged if its value is different.
    template <class Value>
    void Update(std::atomic<Value> &field, std::type_identity_t<Value> value)
    {
        if (field.exchange(value) != value)
            StatusChanged = true;
    }
    void RemoveRipResults();   // before a new rip, and if one was cancelled and left no file
    // The user has skipped the track, or cancelled the rip before it, and this profile lacks a file of it.
    static constexpr const wchar_t *Skipped = L"Skipped", *Cancelled = L"Cancelled";
    void MarkLeftOut(const wchar_t *reason);
    bool WasLeftOut() const;
    // Shows the mark of another output.
    void ShowMissing(const XStr &error);   // the value of "_RipError"
    void ShowFile(const RippedFile &file);
    void HideMark();           // the track was not ripped to that format
    void AddLastCRCToTags();   // the cache stores the tags of a track, but not its record
    // Does nothing for a good result. The files of the present profile may not exist, so that its mark would
    // be misleading.
    void RestoreRipResults(const NTag &cached);
    RipResult GetRipResult() const { return ParseRipResultText(MetaData.GetValue(L"CorrivexResult")); }
};
