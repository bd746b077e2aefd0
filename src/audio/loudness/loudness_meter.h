#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

// Measures the integrated loudness of a stream as ITU-R BS.1770 defines it: K-weighted energy in blocks of
// 400 ms, one every 100 ms, of which the quiet ones do not count.
class XLoudnessMeter
{
public:
    XLoudnessMeter(size_t channels, uint32_t sampleRate);

    // What a channel is: left out, in front, or behind the listener. At first six channels are taken for 5.1
    // and further ones left out.
    enum class ChannelKind { Unused, Front, Surround };
    void SetChannel(size_t channel, ChannelKind kind);

    void AddFrames(const double *frames, size_t count);   // interleaved, full scale 1

    // The energies of the blocks above -70 LUFS, in time order. Those of several streams can be joined.
    const std::vector<double> &Blocks() const { return blocks_; }
    // In LUFS; no number when nothing was loud enough.
    double Loudness() const { return GatedLoudness(blocks_); }
    static double GatedLoudness(const std::vector<double> &blocks);

private:
    struct Channel {
        double Weight = 0;
        double Delay[4] = {};   // of the filter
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
    size_t stepFrames_;   // in 100 ms
    size_t missingFrames_;
    std::vector<double> steps_;   // the latest energies
    std::vector<double> blocks_;
};
