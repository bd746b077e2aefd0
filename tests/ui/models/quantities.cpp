#include "ui/models/quantities.h"

#include <gtest/gtest.h>

TEST(Quantities, AreReadAsPeopleTypeThem)
{
    constexpr QuantityUnit units[] = {{L"KB", 1}, {L"MB", 1024}};
    const std::pair<const wchar_t *, std::optional<double>> cases[] = {
        {L"750", 750},          {L"750 KB", 750},         {L"1 MB", 1024},        {L"1,5 mb", 1536},
        {L"2,048 KB", 2048},    {L"2.048", 2048},         {L"2 048", 2048},       {L"1.234.567,5", 1234567.5},
        {L"0.500 MB", 512},     {L"\u221230 ", -30},      {L"30.5", 30.5},        {L"", std::nullopt},
        {L"abc", std::nullopt}, {L"1 GiB", std::nullopt}, {L"1 2", std::nullopt}, {L"1,2,3", std::nullopt},
    };
    for (const auto &[text, number] : cases)
        EXPECT_EQ(parseQuantity(text, units), number) << XStr(text).ToUTF8();
}
