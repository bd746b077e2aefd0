#pragma once

#include "cdrip/rip_results.h"
#include "core/files/files.h"
#include "core/files/placement.h"
#include "tags/tag.h"

#include <atomic>
#include <mutex>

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

    // These call the function under the lock and return its result.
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

// One output of a track. The window fills the first six before a rip; the rest is the rip's.
struct STTrackEncoder {
    XFileName
        OutputName;   // ends in ".ignore" for an encoder that writes no file. After the rip: where it is
    XStr CodecName;
    XStr EncoderArgs = {};
    XStr DSPEffects = {};
    ReplaceableFiles Replaceable = {};   // what the user agreed to lose
    XStrList Companions = {};            // where files lie that belong to the output or to an older one

    XFileName TemporaryName = {};   // where the worker writes, when that is not the output itself
    bool HasGapAudio = false;       // the audio begins with the gap before the track
    bool IsComplete = false;

    bool WritesFile() const { return !GetFileExtension(OutputName).Equals(L".ignore", true); }
    bool IsCueImage() const { return CodecName.Equals(L"[CUE Single File Image]", true); }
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

// Whether the drive reads a track in that state.
bool IsBeingRead(TrackStatus status);

// What PCRipDone holds besides the percentage in its lowest byte. While a track plays: the milliseconds ×
// 256.
namespace RipProgress
{
constexpr int32_t PercentMask = 0xFF;
constexpr int UltraPassShift = 16;   // TrackStatus::UltraPasses: 8 bits
constexpr int32_t UltraFoundBadFrames = 1 << 24;
constexpr int OpenFramesShift = 8;   // TrackStatus::ReReading: 20 bits
constexpr int32_t OpenFramesMask = 0xFFFFF;
constexpr int32_t GaveUp = 1 << 28;
}   // namespace RipProgress

// The audio before track 1 is a track of its own when it has so many frames.
constexpr uint32_t ShortestHiddenTrack = 300;

// The record of one track, shared by the window, the rip and the preview.
struct STCDTrack {
    enum Type : int32_t { Audio = 1, Data = 2 };

    // Fixed once the window has the disc.
    Type TrackType = Audio;
    int32_t TrackNumber = 0;   // 0 is the hidden track before the first
    uint32_t StartLBAAddress = 0;
    uint32_t EndLBAAddress = 0;   // the first frame behind the track
    bool Preemphasis = false;

    SharedTag MetaData;
    std::vector<STTrackEncoder> lstTrackEncoders;   // the rip's while it runs

    std::atomic<TrackStatus> Status = TrackStatus::Idle;
    std::atomic<bool> RippingOrRipped = false;
    std::atomic<bool> ThisTrackUserCancelled = false;   // the rip abandons the track
    std::atomic<uint32_t> LastRipCRC = 0;
    std::atomic<int32_t> EncodingOnCPU = 0;   // 0: not shown; negative: that many encoders
    std::atomic<int32_t> PCRipDone = 0;
    std::atomic<int32_t> PCEncodeDone = 0;
    std::atomic<bool> StatusChanged = false;   // set with every change that the window shows

    uint32_t Frames() const { return EndLBAAddress > StartLBAAddress ? EndLBAAddress - StartLBAAddress : 0; }
    XStr Name() const { return XStr::Printf(L"Track %d", TrackNumber); }
    // Changes the status unless the track is being cancelled.
    void Advance(TrackStatus status);
    // Changes one of the fields of this record that the window shows.
    template <class Value>
    void Show(std::atomic<Value> &field, std::type_identity_t<Value> value)
    {
        if (field.exchange(value) != value)
            StatusChanged = true;
    }
    RipResult GetRipResult() const { return ParseRipResultText(MetaData.GetValue(L"CorrivexResult")); }
};
