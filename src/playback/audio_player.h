#pragma once

#include "core/text/text.h"

#include <memory>

// A place in a file.
struct audioSeek_t {
    enum Mode : uint8_t { Seconds, Fraction };
    double value = 0;
    Mode mode = Seconds;
};

// Plays one file at a time, on a thread of its own. No call waits for a decoder or the sound device. Without
// an open file the commands do nothing.
class clAudioPlayer
{
public:
    clAudioPlayer() = default;
    ~clAudioPlayer() { Close(); }
    clAudioPlayer(const clAudioPlayer &) = delete;
    clAudioPlayer &operator=(const clAudioPlayer &) = delete;

    void Open(const XStr &path, audioSeek_t start = {});   // paused
    void Close();
    void Seek(audioSeek_t target);
    void Play() { RequestPlaying(true); }
    void Pause() { RequestPlaying(false); }

    bool IsPlaying() const;       // was asked for, and nothing has failed
    double GetPosition() const;   // seconds
    XStr TakeError();             // why the playing has ended; empty when all is well

private:
    void RequestPlaying(bool play);

    std::shared_ptr<struct audioPlayerInstance> m_instance;
};
