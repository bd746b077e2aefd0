#pragma once

#include "support/scratch_folder.h"

#include <alsa/asoundlib.h>

// Replaces ALSA's default device while the object exists, either by a file that accepts all
// samples at once, or by nothing.
class SimulatedSoundCard
{
public:
    explicit SimulatedSoundCard(bool present = true)
    {
        const std::string text =
            present ? "pcm.default { type file; format raw; slave.pcm { type null }; file \"" +
                          folder_ / "heard" + "\" }\n"
                    : "\n";
        folder_.Write("alsa.conf", XMem(text.begin(), text.end()));
        setenv("ALSA_CONFIG_PATH", (folder_ / "alsa.conf").c_str(), true);
        snd_config_update_free_global();
    }
    ~SimulatedSoundCard() { snd_config_update_free_global(); }

    // The samples since the device was last opened. They are complete after it was closed.
    XMem PlayedSamples() const { return folder_.Read("heard"); }

private:
    ScratchFolder folder_;
};

// Players don't wait until their threads have ended, but tests must.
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
