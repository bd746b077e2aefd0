#pragma once

#include <QStringList>

// Formats quantities in the units that the user chose in the settings.
namespace QXStringTools
{

QString formatDuration(uint64_t milliseconds);
QString formatDurationPrecise(uint64_t milliseconds);   // clock time with milliseconds
QString formatDurationLong(uint64_t milliseconds);      // in words
QString formatFileSize(uint64_t bytes);
QString formatSampleRate(int hertz);   // 0 is "[as source]"
QString formatChannels(int count);     // likewise
QStringList channelModeLabels();       // for 0 to 8 channels
QStringList channelModeLabelsNo0();
QString formatBitRate(int bitsPerSecond);
QString escapeCommandLineArg(const QString &argument);

}   // namespace QXStringTools

namespace QXUnitConvert
{

constexpr double SilenceDB = -96.3;   // the level of 0 %

struct TimeFields {
    int hours = 0, minutes = 0, seconds = 0, milliseconds = 0;
};
TimeFields splitTime(int milliseconds, bool withHours);   // without hours, minutes can exceed 59
int mergeTime(const TimeFields &fields);

double dBToMultiply(double decibels);
double dBToPercent(double decibels);
int dBToPercentInt(double decibels);
double percentToDB(double percent);
double multiplyToDB(double factor);

}   // namespace QXUnitConvert
