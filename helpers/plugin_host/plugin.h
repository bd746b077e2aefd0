#pragma once

#include <cstdint>
#include <string>

// A loaded effect. It lives until the program ends.
class Plugin
{
public:
    // In every call, for convolutions work only on full blocks. Some of VST 3 are made before the host can
    // name a size, and then expect this usual one.
    static constexpr int BlockFrames = 1024;

    struct Channels {
        uint32_t Inputs;
        uint32_t Outputs;
    };

    virtual ~Plugin() = default;

    virtual void SetState(const std::string &state) = 0;   // never empty

    // Offers the plug-in so many channels, and answers those that it works with.
    virtual Channels Start(uint32_t sampleRate, uint32_t channels) = 0;
    // Room for BlockFrames samples, after Start.
    virtual float *Input(uint32_t channel) = 0;
    virtual const float *Output(uint32_t channel) = 0;
    virtual void Process() = 0;
    // By how many frames the output is late. Some plug-ins know it only when they have processed a block.
    virtual double Latency() const = 0;
};

// Ends the program with the message on its standard error.
[[noreturn]] void Fail(const std::string &message);

// Ends the program when it lives for a minute: the plug-in hangs.
class Watchdog
{
public:
    Watchdog();
    ~Watchdog();
};
