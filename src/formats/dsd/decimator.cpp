/*
 * Low-pass filters the DSD stream of one channel and gives one value per input byte. A table made
 * at compile time holds what each byte contributes at each place of the 96-tap filter, so Process
 * only adds 12 entries for an output value. input_ carries the bytes that the next call still
 * needs, so the calls must follow the order of the audio.
 */
#include "formats/dsd/decimator.h"

#include <array>

namespace
{

// One half of the symmetric filter, from its centre outwards.
constexpr double Taps[48] = {
    0.099507319740566577,    0.095628457277146681,    0.08819647126516944,     0.077825525270681747,
    0.065348765231712985,    0.05172629311427257,     0.037942948491018702,    0.024909213517622611,
    0.013377474626589701,    0.0038830434188044161,   -0.003284703416210726,   -0.0080802502126874967,
    -0.01067241812471033,    -0.01139427235000863,    -0.0106813877974587,     -0.0090079050787660493,
    -0.0068288597610153346,  -0.004535184322001496,   -0.0024250359590595781,  -0.00069221870807907083,
    0.00057007621335165924,  0.0013538380052694481,   0.001713709169690937,    0.0017420468394729481,
    0.001545601648013235,    0.001226696225277855,    0.0008704322683580222,   0.00053816362005356495,
    0.00026644634542527599,  7.002968738383528e-05,   -5.279407053811266e-05,  -0.0001140625650874684,
    -0.00013047963612318949, -0.0001189970287491285,  -9.3962471552650734e-05, -6.577634378272832e-05,
    -4.0749289587253502e-05, -2.1740795755458701e-05, -9.163058931391722e-06,  -2.0174601450322011e-06,
    1.2497218552190051e-06,  2.1666551905373918e-06,  1.9305208929910819e-06,  1.319400334374195e-06,
    7.4100397649490907e-07,  3.423230509967409e-07,   1.2441822147445881e-07,  3.1304410053593957e-08};

// The filter output for each value of a byte at each of the 12 positions in the filter.
constexpr auto Sums = [] {
    std::array<std::array<double, 256>, 12> sums = {};
    for (int position = 0; position < 12; ++position)
        for (int byte = 0; byte < 256; ++byte)
            for (int bit = 0; bit < 8; ++bit) {
                // Taps holds half of the filter, which is mirrored here: taps 0 and 95 use
                // Taps[47], taps 47 and 48 use Taps[0]. A set bit counts as 1, a cleared one as
                // -1.
                const int tap = 8 * position + bit;
                sums[position][byte] +=
                    Taps[tap < 48 ? 47 - tap : tap - 48] * (byte >> (7 - bit) & 1 ? 1 : -1);
            }
    return sums;
}();

}   // namespace

std::vector<double> DSDDecimator::Process(const XMem &bytes, bool last)
{
    input_.insert(input_.end(), bytes.begin(), bytes.end());
    if (last)
        input_.insert(input_.end(), BytesAhead, Silence);
    // A first call with 100 bytes has 106 with the initial silence and gives 95 values; 11 bytes
    // stay. A last call without new bytes adds 5 and gives the other 5.
    std::vector<double> values(input_.size() < FilterBytes ? 0 : input_.size() - (FilterBytes - 1));
    for (size_t i = 0; i < values.size(); ++i) {
        double value = 0;
        for (size_t position = 0; position < FilterBytes; ++position)
            value += Sums[position][input_[i + position]];
        values[i] = value;
    }
    input_.erase(input_.begin(), input_.begin() + std::ssize(values));
    return values;
}
