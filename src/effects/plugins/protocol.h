#pragma once

#include <bit>
#include <cstdint>

// The protocol between an effect and its helper program. A command is a header, followed by as many bytes as
// the header says. Structures are sent in their memory layout.
static_assert(std::endian::native == std::endian::little);

enum class PlugInCommand : uint32_t {
    Process = 1,   // interleaved audio; the reply is as many frames, and the latency in frames
    State = 2,     // the plug-in's state, nothing for its defaults; no reply
    Format = 3,    // a PlugInFormat; the reply is the one that the plug-in works with
    Tail = 4,      // no data, after all delayed audio; the reply is a length and as many bytes
    Clipped = 5,   // no data; the reply is a number: 1 if output was cut off at full scale, otherwise 0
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

constexpr uint32_t MaxTailSeconds = 60;

// The exit status of the VST helper's command "has-editor" if the plug-in has no editor. 0 means that it has
// one; any other status is a failure.
constexpr int VSTNoEditorStatus = 2;
