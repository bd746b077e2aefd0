#include "playback/cd_preview.h"

#include "cdrip/methods/burst.h"
#include "playback/cd_preview_job.h"

#include <utility>

namespace
{

constexpr size_t MaxPendingBlocks = 16;

struct PreviewControl {
    CDPreviewState Requests;
    std::atomic<bool> Paused = false;
    std::mutex Mutex;   // guards Error
    XStr Error;
    KL::thread Thread{"CDDA Preview Thread", KL::thread::Abortable | KL::thread::AbortWhenDestroyed};
};

PreviewControl &Control()
{
    static PreviewControl control;
    return control;
}

XStr ExchangeError(XStr error)
{
    const std::lock_guard lock(Control().Mutex);
    return std::exchange(Control().Error, std::move(error));
}

// Reads the range with the Burst method, and handles the requests of the window
// between commands to the drive.
class Preview : private RipListener
{
public:
    Preview(const XStr &driveName, FrameRange range, const STMetaCDTOCs &tocs, STCDTrack &track)
        : drive_(driveName), range_(range), tocs_(tocs), track_(track)
    {
    }
    ~Preview() override
    {
        job_.reset();
        const XStr outputError = output_.GetErrorText();
        ExchangeError(outputError.IsEmpty() ? readError_ : outputError);
        output_.Close();
        track_.Update(track_.Status, TrackStatus::Idle);
    }

    void Run();

private:
    struct Interrupted {
    };

    void PlayFrom(int32_t frame);
    void OnBlock(const RipBlockPointer &block) override { job_->PushBlock(block); }
    void OnPoll() override;
    void ExchangeVolume();

    const CDDADrive drive_;
    const FrameRange range_;
    const STMetaCDTOCs tocs_;
    STCDTrack &track_;
    CDPreviewState &requests_ = Control().Requests;
    const RipSettings settings_;   // the defaults: a preview needs neither the read offset nor a speed
    clRipBlockPool pool_{MaxPendingBlocks};
    clAudioOutput output_;
    std::optional<clPreviewJob> job_;
    XStr readError_;
};

void Preview::Run()
{
    if (range_.Count() == 0 || !output_.OpenPCM(2, CDSamplesPerFrame * CDFramesPerSecond, 16))
        return;
    if (const int32_t volume = requests_.volumeExchange; volume > 0)   // the volume of the previous preview
        output_.SetVolumePercent(volume);
    for (int32_t percent = 0; percent != CDPreviewState::NoSeek;
         percent = requests_.seekPercent.exchange(CDPreviewState::NoSeek)) {
        try {
            const int64_t frame = int64_t{range_.Count()} * std::clamp(percent, 0, 100) / 100;
            PlayFrom(std::min(static_cast<int32_t>(frame), range_.Count() - 1));
        } catch (const Interrupted &) {
        }
    }
}

void Preview::PlayFrom(int32_t frame)
{
    if (job_) {
        job_.reset();
        output_.Restart();
    }
    readError_.Clear();
    job_.emplace(output_, int64_t{frame} * CDBytesPerFrame, Control().Paused);
    OnPoll();
    try {
        clRipperBurst(
            {drive_, tocs_, settings_, pool_, *this, {range_.Start + frame, range_.End}, L"Audio Preview"})
            .Rip();
    } catch (const RipError &error) {
        readError_ = XStr::FromUTF8(error.what());   // the audio that was read before is still played
    }
    job_->EndInput();
    for (;; KL::abortableSleep(0.025))
        OnPoll();
}

// Throws Interrupted when a seek is requested or the playback has ended.
void Preview::OnPoll()
{
    const bool isFinished = job_->IsFinished();
    const int64_t bytes = job_->PlayedBytes();
    const int64_t milliseconds = bytes * 1000 / (CDFramesPerSecond * CDBytesPerFrame);
    const int64_t percent = bytes * 100 / (int64_t{range_.Count()} * CDBytesPerFrame);
    const auto progress = static_cast<int32_t>(milliseconds * 256 + percent);
    track_.Update(track_.PCRipDone, progress);
    track_.Update(track_.PCEncodeDone, progress);
    ExchangeVolume();
    if (isFinished || requests_.seekPercent != CDPreviewState::NoSeek)
        throw Interrupted();
}

// A request that arrives between the two accesses is kept and handled by the next call.
void Preview::ExchangeVolume()
{
    int32_t value = requests_.volumeExchange;
    if (value < 0)
        output_.SetVolumePercent(-value);
    requests_.volumeExchange.compare_exchange_strong(value, output_.GetVolumePercent());
}

}   // namespace

CDPreviewState &GetCDPreviewState()
{
    return Control().Requests;
}

void StartCDPreview(const XStr &driveName, uint32_t startLBA, uint32_t endLBA, const STMetaCDTOCs &tocs,
                    STCDTrack &track)
{
    StopCDPreview();
    Control().Paused = false;
    Control().Requests.seekPercent = CDPreviewState::NoSeek;
    track.Update(track.PCRipDone, 0);
    track.Update(track.PCEncodeDone, 0);
    track.Update(track.Status, TrackStatus::Playing);
    const FrameRange range{static_cast<int32_t>(startLBA), static_cast<int32_t>(endLBA)};
    // The function object owns the preview. So its destructor resets the status even if the thread
    // is aborted before it runs.
    Control().Thread.start(
        [preview = std::make_shared<Preview>(driveName, range, tocs, track)] { preview->Run(); });
}

void StopCDPreview()
{
    Control().Thread.abortAndJoin();
}

XStr TakeCDPreviewError()
{
    return ExchangeError({});
}

void SetCDPreviewPaused(bool paused)
{
    Control().Paused = paused;
}
