#pragma once

// Typical bit rates of Ogg Vorbis in kbit/s, for the qualities -0.1 to 1.0 in steps of 0.025.
constexpr int VorbisBitRates[] = {48,  52,  56,  60,  64,  68,  72,  76,  80,  84,  88,  92,  96,  100, 104,
                                  108, 112, 116, 120, 124, 128, 136, 144, 152, 160, 168, 176, 184, 192, 200,
                                  208, 216, 224, 232, 240, 248, 256, 278, 302, 326, 350, 388, 425, 462, 500};
