/*
 * Passes quantities to the engine's formatters and converts the results for Qt, and does the
 * arithmetic for split times and for levels in decibels, factors and percent. The functions keep
 * no state of their own.
 */
#include "ui/models/units.h"

#include "audio/audio_texts.h"
#include "core/text/number_format.h"
#include "ui/models/text.h"

#include <cmath>

namespace QXStringTools
{

static constexpr const char *AsSourceText = "[as source]";

QString formatDuration(uint64_t milliseconds)
{
    return toQ(FormatLength(static_cast<int64_t>(milliseconds)));
}

QString formatDurationPrecise(uint64_t milliseconds)
{
    return toQ(FormatDuration(static_cast<int64_t>(milliseconds), 3));
}

QString formatDurationLong(uint64_t milliseconds)
{
    return toQ(FormatDuration(static_cast<int64_t>(milliseconds), 0));
}

QString formatFileSize(uint64_t bytes)
{
    return toQ(FormatSize(static_cast<int64_t>(bytes)));
}

QString formatSampleRate(int hertz)
{
    return hertz ? toQ(FormatSampleRate(hertz)) : AsSourceText;
}

QString formatChannels(int count)
{
    return count ? toQ(FormatChannels(count)) : AsSourceText;
}

QStringList channelModeLabels()
{
    QStringList labels;
    for (int count = 0; count <= 8; ++count)
        labels << formatChannels(count);
    return labels;
}

QStringList channelModeLabelsNo0()
{
    // Without the entry for 0, the label at index i is for i + 1 channels.
    return channelModeLabels().mid(1);
}

QString formatBitRate(int bitsPerSecond)
{
    return toQ(FormatBitRate(bitsPerSecond, 0, 0));
}

QString escapeCommandLineArg(const QString &argument)
{
    return toQ(QuoteArgument(toX(argument)));
}

}   // namespace QXStringTools

namespace QXUnitConvert
{

TimeFields splitTime(int milliseconds, bool withHours)
{
    // 3725042 ms are 62 whole minutes: with hours, the result is 1 h 2 min 5 s 42 ms, otherwise 62
    // min 5 s 42 ms.
    const int minutes = milliseconds / 60000;
    return {withHours ? minutes / 60 : 0, withHours ? minutes % 60 : minutes, milliseconds / 1000 % 60,
            milliseconds % 1000};
}

int mergeTime(const TimeFields &fields)
{
    // Accepts both forms of splitTime(), since 62 minutes count as much as 1 hour and 2 minutes.
    // An int holds about 596 hours.
    return ((fields.hours * 60 + fields.minutes) * 60 + fields.seconds) * 1000 + fields.milliseconds;
}

double dBToMultiply(double decibels)
{
    // The factor applies to amplitudes, hence 20 and not 10: -6 dB gives about 0.5.
    return std::pow(10, decibels / 20);
}

double dBToPercent(double decibels)
{
    return dBToMultiply(decibels) * 100;
}

int dBToPercentInt(double decibels)
{
    // Rounds to the nearest number, so 99.5 % is shown as 100 and not as 99.
    return static_cast<int>(std::lround(dBToPercent(decibels)));
}

double percentToDB(double percent)
{
    return multiplyToDB(percent / 100);
}

double multiplyToDB(double factor)
{
    // The logarithm has no finite value for 0 and none for negative factors, so both get the fixed
    // level. The way back gives about 0.0015 %, not 0.
    return factor > 0 ? 20 * std::log10(factor) : SilenceDB;
}

}   // namespace QXUnitConvert
