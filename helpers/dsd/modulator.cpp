#include "modulator.h"

#include <algorithm>
#include <cmath>

// The filter has three resonators in a row, at 0.24, 0.66 and 0.93 times 20 kHz (for 64 times 44.1 kHz; at
// higher rates the band is wider). There the error disappears. The weights of their states make a Butterworth
// high-pass of the rest, which lifts the error above the band by a factor of 1.3 only: a stronger filter
// would leave less in the band, but fail earlier. This one leaves -116 dB and works up to -2.5 dB of full
// scale.
static constexpr double Pull[3] = {0.000112854633684, 0.000866596489218, 0.00172352622411};
static constexpr double Weights[6] = {0.409083318912,   0.113700374251,    0.0167792959848,
                                      0.00175368228873, 0.000109860594907, 1.72250910819e-06};

// Louder sound would make the filter swing ever higher. Within these limits it becomes one of a lower order
// until it has recovered. The first state stays free, so that the level is right even at full scale.
static constexpr double Limits[6] = {1e9, 8, 50, 420, 3700, 120000};

void Modulator::Modulate(const float *samples, uint8_t *bytes, size_t count)
{
    std::array<double, 6> s = states_;
    double forecast = forecast_, last = last_;
    for (size_t i = 0; i < count; ++i) {
        unsigned byte = 0;
        for (int bit = 0; bit < 8; ++bit) {
            const double sample = std::clamp<double>(*samples++, -1, 1);
            const double sum = forecast + sample - (Weights[0] + Weights[1]) * last;
            last = std::copysign(1.0, sum);
            byte |= static_cast<unsigned>(last > 0) << bit;

            // What does not depend on this bit is worked out while it is being decided, and every sum starts
            // with what is known first.
            const double in0 = s[0] + sample, in1 = s[2] + s[1], in2 = s[4] + s[3];
            const double pull0 = Pull[0] * s[1], pull1 = Pull[1] * s[3], pull2 = Pull[2] * s[5];
            s = {in0 - pull0,        in0 + s[1] - pull0, in1 - pull1,
                 in1 + s[3] - pull1, in2 - pull2,        in2 + s[5] - pull2};
            forecast = Weights[5] * s[5] + Weights[4] * s[4] + Weights[3] * s[3] + Weights[2] * s[2] +
                       (Weights[1] * s[1] + Weights[0] * s[0]);
            s[0] -= last;
            s[1] -= last;
        }
        bytes[i] = static_cast<uint8_t>(byte);
        for (size_t k = 0; k < s.size(); ++k)
            s[k] = std::clamp(s[k], -Limits[k], Limits[k]);
    }
    states_ = s;
    forecast_ = forecast;
    last_ = last;
}
