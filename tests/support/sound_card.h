#pragma once

#include "support/scratch_folder.h"

#include <alsa/asoundlib.h>

// ALSA's default device while the object lives: a file that takes all samples at once, or no device at all.
class SoundCard
{
public:
    explicit SoundCard(bool present = true)
    {
        const std::string text =
            present ? "pcm.default { type file; format raw; slave.pcm { type null }; file \"" +
                          folder_ / "heard" + "\" }\n"
                    : "\n";
        folder_.Write("alsa.conf", XMem(text.begin(), text.end()));
        setenv("ALSA_CONFIG_PATH", (folder_ / "alsa.conf").c_str(), true);
        snd_config_update_free_global();
    }
    ~SoundCard() { snd_config_update_free_global(); }

    // Since the device was last opened; complete once it is closed.
    XMem Heard() const { return folder_.Read("heard"); }

private:
    ScratchFolder folder_;
};

// Players don't wait for their threads, but the end of a test must.
inline bool IsPlaybackThreadRunning()
{
    std::error_code error;
    for (const auto &thread : std::filesystem::directory_iterator("/proc/self/task", error)) {
        std::string name;
        if (std::ifstream(thread.path() / "comm") >> name && name == "AudioPlayer")
            return true;
    }
    return false;
}
