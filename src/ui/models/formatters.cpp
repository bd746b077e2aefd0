/*
 * Values become display text here, and typed text becomes values again. Parsing is lenient:
 * numeric fields go through one helper that accepts several decimal separators and yields a
 * bounded, finite number, which the callers then scale, round and limit. The formatters keep no
 * state beyond their public options, so calls don't depend on each other. The time format for
 * whole seconds builds on the one for milliseconds.
 */
#include "ui/models/formatters.h"

#include "ui/models/text.h"
#include "ui/models/units.h"

#include <algorithm>
#include <cmath>

namespace
{

// The number that the text starts with, or 0.
double leadingNumber(const QString &text)
{
    const double number = ParseDouble(toX(replaceDecimalSeparators(text, '.').trimmed()));
    // The bound keeps later conversions to 64-bit integers in range: even 1e9 with the suffix
    // "GHz" is 1e18 Hz, which an int64_t can hold.
    return std::isfinite(number) ? std::clamp(number, -1e9, 1e9) : 0;
}

template <class Number>
Number limit(Number value, const std::optional<Number> &lowest, const std::optional<Number> &highest)
{
    // A missing bound is replaced by the value itself and so changes nothing. The upper bound is
    // applied last and wins if the two contradict each other.
    value = std::max(value, lowest.value_or(value));
    return std::min(value, highest.value_or(value));
}

QString showOuterBlanksAsDots(QString line)
{
    constexpr QChar middleDot(0xB7);
    const auto isBlank = [](QChar c) { return c == '\t' || c.category() == QChar::Separator_Space; };
    for (auto c = line.begin(); c != line.end() && isBlank(*c); ++c)
        *c = middleDot;
    // In a line of nothing but blanks, the first loop has replaced them all, and this one stops at
    // once because a dot is not a blank.
    for (auto c = line.rbegin(); c != line.rend() && isBlank(*c); ++c)
        *c = middleDot;
    return line;
}

}   // namespace

QString replaceDecimalSeparators(QString text, QChar separator)
{
    constexpr QChar arabicSeparator(0x66B);
    for (const QChar other : {QChar('.'), QChar(','), arabicSeparator})
        text.replace(other, separator);
    return text;
}

QString ZKTFileSizeFormatter::format(uint64_t bytes) const
{
    return bytes == 0 && blankIfNull ? QString() : QXStringTools::formatFileSize(bytes);
}

QString ZKTTimeFormatter::formatValueMS(uint64_t milliseconds, bool forceHours)
{
    // 3723004 ms gives 1, 2, 3 and a remainder of 4, shown as "1:02:03.004".
    const auto hours = static_cast<unsigned>(milliseconds / 3600000);
    const auto minutes = static_cast<unsigned>(milliseconds / 60000 % 60);
    const auto seconds = static_cast<unsigned>(milliseconds / 1000 % 60);
    const auto remainder = static_cast<unsigned>(milliseconds % 1000);
    const QString text = hours || forceHours ? QString::asprintf("%u:%02u:%02u", hours, minutes, seconds)
                                             : QString::asprintf("%u:%02u", minutes, seconds);
    return remainder ? text + QString::asprintf(".%03u", remainder) : text;
}

std::optional<uint64_t> ZKTTimeFormatter::parse(const QString &text)
{
    QStringList parts = text.split(':');
    if (parts.size() > 3)
        return std::nullopt;
    // Parts are taken from the end, so "3:42" is 42 seconds, then 3 minutes, and the missing hours
    // count as 0. Negative parts also become 0.
    const auto takeLast = [&] {
        return parts.isEmpty() ? 0 : std::max(leadingNumber(parts.takeLast()), 0.0);
    };
    const double seconds = takeLast();
    const auto minutes = std::min<uint64_t>(static_cast<uint64_t>(takeLast()), 59);
    const auto hours = static_cast<uint64_t>(takeLast());
    // Minutes and seconds that are too large are capped at 59 rather than carried over.
    return hours * 3600000 + minutes * 60000 +
           static_cast<uint64_t>(std::llround((seconds < 60 ? seconds : 59) * 1000));
}

QString CDTimeFormatter::format(uint64_t seconds)
{
    return ZKTTimeFormatter::formatValueMS(seconds * 1000, false);
}

std::optional<uint64_t> CDTimeFormatter::parse(const QString &text)
{
    const std::optional<uint64_t> milliseconds = ZKTTimeFormatter::parse(text);
    // Fractions of a second are cut off, not rounded: "3:42.9" gives 222.
    return milliseconds ? std::optional(*milliseconds / 1000) : std::nullopt;
}

QString QXTrailingDotsFormatter::format(const QString &text) const
{
    QStringList lines = text.split('\n');
    // The carriage return of a Windows line end is removed first, since it would hide the blanks
    // before it from the backward scan.
    for (QString &line : lines)
        line = showOuterBlanksAsDots(line.remove('\r'));
    return allowMultipleLines || lines.size() == 1 ? lines.join('\n') : lines[0] + " (...)";
}

QString ZKTDecibelFormatter::format(double decibels) const
{
    // Adding 0.0 turns negative zero into zero, which avoids "-0". Whole numbers have no decimals:
    // "-6 dB", but "-6.50 dB".
    const QString number = QString::number(decibels + 0.0, 'f', decibels == std::trunc(decibels) ? 0 : 2);
    return unit.isEmpty() ? number : number + ' ' + unit;
}

double ZKTDecibelFormatter::parse(const QString &text) const
{
    return limit(leadingNumber(text), minValue, maxValue);
}

QString ZKTFrequencyFormatter::format(int64_t hertz)
{
    return QString::number(std::max<int64_t>(hertz, 0)) + " Hz";
}

int64_t ZKTFrequencyFormatter::parse(const QString &text) const
{
    constexpr std::pair<const char *, double> prefixes[] = {{"ghz", 1e9}, {"mhz", 1e6}, {"khz", 1e3}};
    double hertz = leadingNumber(text);
    // No suffix ends with another one, so at most one factor applies: "44.1 kHz" becomes 44100.
    for (const auto &[suffix, factor] : prefixes)
        if (text.trimmed().endsWith(suffix, Qt::CaseInsensitive))
            hertz *= factor;
    return limit<int64_t>(std::llround(hertz), minValue, maxValue);
}

QString formatCount(int64_t count, const char *noun)
{
    return QString::number(count) + ' ' + noun + (count == 1 ? "" : "s");
}

QString formatNumbers(const std::vector<int64_t> &sorted)
{
    QStringList runs;
    // Each pass extends `last` to the end of a run of consecutive numbers, then starts the next
    // run behind it. For 1, 3, 4, 5 the runs are "1" and "3 to 5". A duplicate starts a new run.
    for (size_t first = 0, last = 0; first < sorted.size(); first = ++last) {
        while (last + 1 < sorted.size() && sorted[last + 1] == sorted[last] + 1)
            ++last;
        runs << QString::number(sorted[first]) +
                    (last == first ? "" : " to " + QString::number(sorted[last]));
    }
    return runs.join(", ");
}

QString describeRating(double rating)
{
    // Written as a negation so that NaN counts as not rated too.
    if (!(rating > 0))
        return "Not Rated";
    return QString::number(std::min(rating, 10.0) / 2) + (rating == 2 ? " star" : " stars");
}

QString ZKTHexFormatter::format(uint64_t value) const
{
    const QString text = QString::number(value, 16).toUpper();
    // The width is exact: with 4 digits, 0x1F becomes "001F", and 0x1ABCD loses its first digit
    // and becomes "ABCD".
    return digits ? text.rightJustified(*digits, '0').right(std::max(*digits, 0)) : text;
}

uint64_t ZKTHexFormatter::parse(const QString &text)
{
    uint64_t value = 0;
    for (const QChar c : text) {
        const qsizetype digit = QLatin1String("0123456789abcdef").indexOf(c.toLower());
        if (digit < 0)
            break;
        // Beyond 16 digits the first ones are shifted out, so the last 16 remain.
        value = value << 4 | static_cast<uint64_t>(digit);
    }
    return value;
}
