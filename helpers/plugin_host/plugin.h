#pragma once

#include <cstdint>
#include <string>

// A loaded effect. It lives until the program ends.
class Plugin
{
public:
    static constexpr int MaxFrames = 4096;

    struct Channels {
        uint32_t Inputs;
        uint32_t Outputs;
    };

    virtual ~Plugin() = default;

    virtual void SetState(const std::string &state) = 0;   // never empty

    // Offers the plug-in so many channels, and answers those that it works with.
    virtual Channels Start(uint32_t sampleRate, uint32_t channels) = 0;
    // Room for MaxFrames samples, after Start.
    virtual float *Input(uint32_t channel) = 0;
    virtual const float *Output(uint32_t channel) = 0;
    virtual void Process(int frames) = 0;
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
