/*
 * Tests how chains of effects become command-line options and are read back, without running any
 * effect.
 */
#include "engine/effect_chain.h"

#include <gtest/gtest.h>

TEST(EffectChain, IsUnchangedAfterWritingAndParsing)
{
    // These texts hold what could confuse the parser: quotes, backslashes before a closing quote,
    // and paths with further equals signs.
    const DSPChain chain = {{L"Fade", L"-fadein=\"1\""},
                            {L"Run External", L"-cmd=\"a=b \\ \\\"c\\\" $(d)\\\""},
                            {L"Volume Normalize", L""},
                            {L"{AU}:Maker:Type:Name", L"-path=\"C:\\\""},
                            {L"{VST}:/home/me/a=b=/c=d.so", L"UGF0aA=="}};
    EXPECT_EQ(ParseDSPChain(WriteDSPChain(chain)), chain);
    EXPECT_EQ(WriteDSPChain({{L"Fade", L"-fadein=\"1\""}}), L" -dspeffect1=\"Fade=-fadein={qt}1{qt}\"");
}

TEST(EffectChain, IsOrderedByTheNumbersOfTheOptions)
{
    // The effects are sorted by number, and a gap ends the chain: 1 and 3 give just 1, and 2 alone
    // gives nothing.
    const struct {
        const wchar_t *Text;
        DSPChain Chain;
    } cases[] = {
        {L"-dspeffect2=\"B=\" -dspeffect1=\"A=x\"", {{L"A", L"x"}, {L"B", L""}}},
        {L"-dspeffect1=\"A=\" -dspeffect3=\"C=\"", {{L"A", L""}}},
        {L"-dspeffect2=\"B=\"", {}},
        {L"-dspeffect1=\"no options\" -dspeffect2=\"B=-a=b\"", {{L"no options", L""}, {L"B", L"-a=b"}}},
    };
    for (const auto &test : cases)
        EXPECT_EQ(ParseDSPChain(test.Text), test.Chain);
    EXPECT_EQ(CombineDSPStrings(L" -dspeffect1=\"A=\"", L" -dspeffect1=\"B=\""),
              L" -dspeffect1=\"A=\" -dspeffect2=\"B=\"");
}
