#pragma once

#include <bit>
#include <cstdint>

// What an adapter and its helper program say to each other while audio is processed. A command is a header
// and as many bytes as that names. The records travel as they lie in memory.
static_assert(std::endian::native == std::endian::little);

enum class PlugInCommand : uint32_t {
    Process = 1,   // interleaved audio; the reply is as many frames, and by how many frames these are late
    State = 2,     // the plug-in's state, nothing for its defaults; no reply
    Format = 3,    // a PlugInFormat; the reply is the one that the plug-in works with
    Tail =
        4,   // nothing, after silence for all that was late; the reply is a length and as many bytes of audio
};

struct PlugInCommandHeader {
    PlugInCommand Command;
    uint32_t Length;
};

struct PlugInFormat {
    uint32_t SampleRate;
    uint32_t InputChannels;
    uint32_t InputMask;
    uint32_t OutputChannels;
    uint32_t OutputMask;
};

constexpr uint32_t LongestTailSeconds = 60;

// How the VST helper's command "has-editor" says no; any other status but 0 is a failure.
constexpr int VSTNoEditorStatus = 2;
