#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

// Measures the integrated loudness according to ITU-R BS.1770: the K-weighted energy of blocks of 400 ms,
// which start every 100 ms, with a gate for quiet ones.
class XLoudnessMeter
{
public:
    XLoudnessMeter(size_t channels, uint32_t sampleRate);

    // Determines the weight of a channel. By default, the first six channels are taken as 5.1 surround, and
    // all others are ignored.
    enum class ChannelKind { Unused, Front, Surround };
    void SetChannel(size_t channel, ChannelKind kind);

    void AddFrames(const double *frames, size_t count);   // interleaved, from -1 to 1

    // Returns the energies of all blocks above -70 LUFS in their order. The blocks of several streams can be
    // combined to measure an album.
    const std::vector<double> &Blocks() const { return blocks_; }
    // In LUFS; NaN if all blocks are too quiet.
    double Loudness() const { return GatedLoudness(blocks_); }
    static double GatedLoudness(const std::vector<double> &blocks);

private:
    struct Channel {
        double Weight = 0;
        double Delay[4] = {};   // state of the filter
        double Energy = 0;      // since the last step
    };
    struct Coefficients {
        double B[5];
        double A[5];
    };
    static Coefficients DesignFilter(double sampleRate);
    void Filter(Channel &channel, const double *samples, size_t count) const;
    void EndStep();

    Coefficients filter_;
    std::vector<Channel> channels_;
    size_t stepFrames_;   // number of frames in 100 ms
    size_t missingFrames_;
    std::vector<double> steps_;   // energies of the last steps
    std::vector<double> blocks_;
};
