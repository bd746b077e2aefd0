#pragma once

#include <cstdint>
#include <string>

// A loaded effect. It is not unloaded before the program ends.
class Plugin
{
public:
    // The size of every block, because convolution effects need full blocks. Some VST 3 plug-ins are created
    // before the host can report a block size, and expect this common one.
    static constexpr int BlockFrames = 1024;

    struct Channels {
        uint32_t Inputs;
        uint32_t Outputs;
    };

    virtual ~Plugin() = default;

    virtual void SetState(const std::string &state) = 0;   // never empty

    // Offers this number of channels to the plug-in, and returns the numbers that it uses.
    virtual Channels Start(uint32_t sampleRate, uint32_t channels) = 0;
    // Return buffers for BlockFrames samples. Call them after Start.
    virtual float *Input(uint32_t channel) = 0;
    virtual const float *Output(uint32_t channel) = 0;
    virtual void Process() = 0;
    // Returns the latency in frames. Some plug-ins report it only after they have processed a block.
    virtual double Latency() const = 0;
};

// Writes the message to the standard error and ends the program.
[[noreturn]] void Fail(const std::string &message);

// Ends the program if this object exists for a minute, because the plug-in hangs.
class Watchdog
{
public:
    Watchdog();
    ~Watchdog();
};
