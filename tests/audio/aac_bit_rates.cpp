/*
 * Pins the AAC bit rates for some modes and qualities, including 0 for a first argument of 29.
 */
#include "audio/aac_bit_rates.h"

#include <gtest/gtest.h>

TEST(AACBitRates, ModesAndQualities)
{
    EXPECT_EQ(AACModeBitRate(2, 5, 2), 240u);
    EXPECT_EQ(AACModeBitRate(5, 3, 1), 60u);
    EXPECT_EQ(AACModeBitRate(5, 3, 6), 270u);
    EXPECT_EQ(AACModeBitRate(29, 3, 2), 0u);
    EXPECT_EQ(AACQualityBitRate(0, AACFormat::LC), 30u);
    EXPECT_EQ(AACQualityBitRate(55, AACFormat::LC), 109u);
    EXPECT_EQ(AACQualityBitRate(127, AACFormat::HEv2), 120u);
}
