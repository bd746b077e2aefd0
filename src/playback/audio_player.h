#pragma once

#include "core/text/text.h"

#include <memory>

// A position in a file.
struct audioSeek_t {
    enum Mode : uint8_t { Seconds, Fraction };
    double value = 0;
    Mode mode = Seconds;
};

// Plays one file at a time on a separate thread. No function waits for the decoder or the sound device.
// Without an open file, the functions do nothing.
class clAudioPlayer
{
public:
    clAudioPlayer() = default;
    ~clAudioPlayer() { Close(); }
    clAudioPlayer(const clAudioPlayer &) = delete;
    clAudioPlayer &operator=(const clAudioPlayer &) = delete;

    void Open(const XStr &path, audioSeek_t start = {});   // starts paused
    void Close();
    void Seek(audioSeek_t target);
    void Play() { SetPlaying(true); }
    void Pause() { SetPlaying(false); }

    bool IsPlaying() const;       // Play was called, and there was no error
    double GetPosition() const;   // seconds
    XStr TakeError();             // why playback has ended, or an empty text; clears the error

private:
    void SetPlaying(bool play);

    std::shared_ptr<struct audioPlayerInstance> m_instance;
};
