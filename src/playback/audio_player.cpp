/*
 * Decodes a file on a detached thread and writes the samples to a clAudioOutput. Seek and
 * SetPlaying store a request in audioPlayerInstance under its lock and set wake.
 * PlaybackThread::Run then applies the requests, publishes the position, seeks if asked and fills
 * the output, again and again. GetPosition computes the current position from the last published
 * one and the time since then. An exception ends the thread, and RunPlayback keeps its text for
 * TakeError.
 */
#include "playback/audio_player.h"

#include "core/clock.h"
#include "core/threads/threads.h"
#include "core/threads/waits.h"
#include "engine/module_lookup.h"
#include "playback/audio_output.h"

#include <algorithm>
#include <cmath>
#include <utility>

// The state that clAudioPlayer shares with the playback thread. It exists until both have released it.
struct audioPlayerInstance {
    XStr path;
    KL::waitable wake;
    KL::aborter stop;

    std::mutex lock;   // guards the members below
    int64_t lengthMs = 0;
    // Holds only the latest request: a second seek replaces one that the thread has not taken yet.
    std::optional<audioSeek_t> seekRequest;
    bool playRequested = false;
    // The position at baseTick. While the output is running, the current position is computed from it.
    double basePosition = 0;
    uint32_t baseTick = 0;
    bool outputRunning = false;
    double maxPosition = 0;   // the computed position never exceeds this
    bool failed = false;
    XStr errorText;

    double ToSeconds(audioSeek_t target) const
    {
        // A fraction of 0.25 in a file of 200000 ms is 50 seconds. Until the thread has opened the
        // file, the length is 0 and so is the result.
        const double length = static_cast<double>(lengthMs) / 1000;
        return std::max(0.0, target.mode == audioSeek_t::Fraction ? target.value * length : target.value);
    }
};

namespace
{

// Limits both the wait in Run and the time spent in FillOutput, so that the shared position is
// refreshed regularly.
constexpr double MaxWaitSeconds = 0.25;

[[noreturn]] void Fail(const XStr &text)
{
    throw std::runtime_error(PathToOS(text));
}

class PlaybackThread
{
public:
    explicit PlaybackThread(audioPlayerInstance &shared) : shared_(shared) {}
    [[noreturn]] void Run();   // ends with user_abort

private:
    void Open();
    std::optional<double> UpdateSharedState();
    void SeekTo(double seconds);
    void DecodeBlock();
    void FillOutput();

    audioPlayerInstance &shared_;
    clQxDecoder decoder_;
    XWaveFormat format_;
    clAudioOutput output_;
    STQxAudioBlock block_;   // the part that has not been written yet
    double decodedPosition_ = 0;
    bool allWritten_ = false;
};

void PlaybackThread::Run()
{
    Open();
    for (;;) {
        // The reset must come before the requests are read. In the other order, a request that
        // arrives in between would lose its wake-up.
        shared_.wake.reset();
        // A request for the start needs no seek while nothing has been decoded, which is the usual
        // case after opening.
        if (const std::optional<double> target = UpdateSharedState();
            target && (*target > 0 || decodedPosition_ > 0))
            SeekTo(*target);
        FillOutput();
        KL::waitFor(shared_.wake, MaxWaitSeconds);
    }
}

void PlaybackThread::Open()
{
    if (!LoadDecoderForFile(shared_.path, decoder_, {}))
        Fail(XStr::Printf(L"Codec not found for '%s'", shared_.path));
    decoder_.Set(Property::ForceNoneDOP);   // DSD over PCM is no sound
    STDecoderOpenRequest request;
    request.FileName = shared_.path;
    request.Flags = STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo;
    if (!decoder_.Open(request))
        Fail(XStr::Printf(L"Could not open file for decoding: '%s'", shared_.path));
    format_ = request.Info;
    {
        const std::lock_guard lock(shared_.lock);
        shared_.lengthMs = request.Info.Lengthmsec;
    }
    // The pause is set before the device opens, so nothing is heard until UpdateSharedState finds
    // playRequested.
    output_.SetPaused(true);
    if (!output_.OpenForStream(request.Info))
        Fail(output_.GetErrorText());
}

// Updates the shared position and applies the commands. Returns the target of a seek, if one was requested.
std::optional<double> PlaybackThread::UpdateSharedState()
{
    output_.ThrowIfFailed();
    const std::lock_guard lock(shared_.lock);
    std::optional<double> target;
    if (shared_.seekRequest)
        target = shared_.ToSeconds(*std::exchange(shared_.seekRequest, std::nullopt));
    // During a seek the output is paused and the position stands still. The wake set below makes
    // the next round follow at once, and that round resumes playback.
    shared_.outputRunning = shared_.playRequested && !target;
    output_.SetPaused(!shared_.outputRunning);
    // With 12 s decoded and 9.5 s still buffered, the listener is at 2.5 s. GetPosition may then
    // count up to 11.999 s, even if the next update is late.
    shared_.basePosition = target.value_or(decodedPosition_ - output_.GetBufferedSeconds());
    shared_.baseTick = GetTickCountMs();
    // The position only reaches the end when the output has played everything.
    shared_.maxPosition = std::max(shared_.basePosition, target.value_or(decodedPosition_ - 0.001));
    if (target)
        shared_.wake.set();
    return target;
}

void PlaybackThread::SeekTo(double seconds)
{
    output_.Restart();
    if (!decoder_.SetPosition(std::llround(seconds * format_->nSamplesPerSec)))
        Fail(L"Seeking failed");
    // Restart has emptied the output, so the decoded position is now also the audible one. Both
    // must change together, because UpdateSharedState subtracts one from the other.
    decodedPosition_ = seconds;
    // The rest of the old block would otherwise be played at the new position.
    block_ = {};
    allWritten_ = false;
}

// A block that can't be decoded ends the stream. The audio before it is still played.
void PlaybackThread::DecodeBlock()
{
    block_ = {};
    // A failure is turned into an empty last block, which makes FillOutput flush the output and
    // stop decoding.
    if (!decoder_.DecodeBlock(block_)) {
        block_.Length = 0;
        block_.Last = true;
    }
    if (!block_.Data)
        block_.Length = 0;
    // An empty block in the middle of the stream is no error; FillOutput asks for the next one.
    if (block_.Length == 0 && !block_.Last)
        KL::abortableYield();
}

// Returns early for a command, so that it does not have to wait until the output is full.
void PlaybackThread::FillOutput()
{
    const double bytesPerSecond = static_cast<double>(format_->nSamplesPerSec) * format_->nBlockAlign;
    const KL::stopwatch watch;
    while (!allWritten_ && output_.GetFreeBytes() > 0 && !shared_.wake.isSet()) {
        KL::checkAbort();
        if (block_.Length == 0)
            DecodeBlock();
        // Write may take only a part. The rest stays in block_ and is written in a later pass,
        // before anything else is decoded.
        const auto written = static_cast<uint32_t>(output_.Write(block_.Data, block_.Length));
        block_.Data += written;
        block_.Length -= written;
        decodedPosition_ += written / bytesPerSecond;
        // The flush has to wait until the last byte is in the output. It also starts files that
        // fill less than half of the buffer.
        if (block_.Length == 0 && block_.Last) {
            output_.Flush();
            allWritten_ = true;
        }
        // Setting wake ends this loop and lets Run skip its wait, so the new decoded position is
        // published without delay.
        if (allWritten_ || watch.elapsed() > MaxWaitSeconds)
            shared_.wake.set();
    }
}

void RunPlayback(audioPlayerInstance &shared)
{
    SetCurrentThreadName("AudioPlayer thread");
    try {
        const KL::abortScope scope(shared.stop);
        // The temporary object is destroyed before the handler runs, so the output is already
        // closed when the error becomes visible.
        PlaybackThread(shared).Run();
    } catch (const std::exception &failure) {
        const std::lock_guard lock(shared.lock);
        shared.errorText = PathFromOS(failure.what());
        shared.failed = true;
        // GetPosition stops counting and returns the last published position.
        shared.outputRunning = false;
    }
}

}   // namespace

void clAudioPlayer::Open(const XStr &path, audioSeek_t start)
{
    Close();
    // A new instance for each file keeps an old thread that is still ending away from the new
    // state.
    m_instance = std::make_shared<audioPlayerInstance>();
    m_instance->path = path;
    // No lock is needed, as the thread does not exist yet. The start position is handled like any
    // other seek.
    m_instance->seekRequest = start;
    if (!RunInDetachedThread([shared = m_instance] { RunPlayback(*shared); })) {
        m_instance->errorText = L"Could not start playing.";
        m_instance->failed = true;
    }
}

void clAudioPlayer::Close()
{
    // The thread is not joined. It holds its own reference to the instance and releases it when it
    // ends.
    if (m_instance)
        std::exchange(m_instance, nullptr)->stop.set();
}

void clAudioPlayer::Seek(audioSeek_t target)
{
    if (!m_instance)
        return;
    const std::lock_guard lock(m_instance->lock);
    m_instance->seekRequest = target;
    m_instance->wake.set();
}

void clAudioPlayer::SetPlaying(bool play)
{
    if (!m_instance)
        return;
    const std::lock_guard lock(m_instance->lock);
    m_instance->playRequested = play;
    m_instance->wake.set();
}

bool clAudioPlayer::IsPlaying() const
{
    if (!m_instance)
        return false;
    const std::lock_guard lock(m_instance->lock);
    return m_instance->playRequested && !m_instance->failed;
}

double clAudioPlayer::GetPosition() const
{
    if (!m_instance)
        return 0;
    const audioPlayerInstance &shared = *m_instance;
    const std::lock_guard lock(m_instance->lock);
    // A waiting seek already counts as the position, so a display does not jump back until the
    // thread handles it.
    if (shared.seekRequest)
        return shared.ToSeconds(*shared.seekRequest);
    const double elapsed = shared.outputRunning ? (GetTickCountMs() - shared.baseTick) / 1000.0 : 0;
    return std::max(0.0, std::min(shared.basePosition + elapsed, shared.maxPosition));
}

XStr clAudioPlayer::TakeError()
{
    if (!m_instance)
        return {};
    const std::lock_guard lock(m_instance->lock);
    // Only the text is cleared. failed stays set, so IsPlaying keeps returning false.
    return std::exchange(m_instance->errorText, {});
}
