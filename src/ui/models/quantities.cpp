/*
 * Typed quantities and durations are read with regular expressions, and text that doesn't fit
 * yields nothing instead of a guess. A duration is split either at colons or into pairs of number
 * and unit. Each number goes through the quantity parser, with a second reading for decimals that
 * are incomplete or look like thousands. The sum is in milliseconds.
 */
#include "ui/models/quantities.h"

#include "ui/models/text.h"

#include <QRegularExpression>

std::optional<double> parseQuantity(const XStr &text, std::span<const QuantityUnit> units)
{
    // Groups of thousands are tried before plain digits, so "1,200" is 1200 and "1,200.5" is
    // 1200.5. "0,200" is 0.2, because a grouped number can't start with 0.
    static const QRegularExpression pattern(
        "^\\s*([-+\u2212]?)"
        "([1-9]\\d{0,2}(?:[ '.,\u00A0\u202F]\\d{3})+|\\d+)"   // with or without separators
        "(?:[.,\u066B](\\d+))?"
        "\\s*(\\pL*)\\s*$");   // the unit
    const QRegularExpressionMatch parts = pattern.match(toQ(text));
    if (!parts.hasMatch())
        return std::nullopt;
    static const QRegularExpression separators("\\D");
    const double number = (parts.captured(2).remove(separators) + '.' + parts.captured(3)).toDouble() *
                          (parts.captured(1).isEmpty() || parts.captured(1) == "+" ? 1 : -1);
    const QString unit = parts.captured(4);
    if (unit.isEmpty())
        return number;
    for (const QuantityUnit &known : units)
        if (unit.compare(toQ(XStr(known.name)), Qt::CaseInsensitive) == 0)
            return number * known.size;
    return std::nullopt;
}

// Returns 0 for an unknown unit.
static double millisecondsIn(const QString &unit)
{
    // The first name that starts with the typed letters wins, so the order matters: "m" means
    // minutes, while "mil" and "ms" mean milliseconds.
    constexpr std::pair<const char *, double> units[] = {
        {"minutes", 60'000}, {"seconds", 1000}, {"hours", 3'600'000}, {"milliseconds", 1}, {"ms", 1}};
    for (const auto &[name, size] : units)
        if (QString(name).startsWith(unit, Qt::CaseInsensitive))
            return size;
    return 0;
}

// Only milliseconds have thousands separators: "1,500 ms", but "1.500 s". The digits before or after a
// decimal separator may still be missing.
static std::optional<double> parsePartOfDuration(const QString &text, double unitSize)
{
    static const QRegularExpression pattern("^\\s*(\\d*)[.,\u066B](\\d*)\\s*$");
    const QRegularExpressionMatch decimal = pattern.match(text);
    const std::optional<double> number = parseQuantity(toX(text));
    // "1.500" before "s" was read as 1500 above, so it is read again as the decimal 1.5. An
    // incomplete "1." or ".5" also ends up here, where the added zero stands in for missing
    // digits.
    if (!decimal.hasMatch() || (number && unitSize == 1))
        return number;
    return ('0' + decimal.captured(1) + '.' + decimal.captured(2)).toDouble();
}

std::optional<double> parseDuration(const XStr &text)
{
    static const QRegularExpression endOfAbbreviation("(?<=\\pL)[.,\u066B]");   // "2 min. 30 s"
    const QString typed = toQ(text).remove(endOfAbbreviation).trimmed();
    double sum = 0;
    if (typed.contains(':')) {
        const QStringList parts = typed.split(':');
        for (const QString &part : parts) {
            // The unit size of 1000 only makes "1.500" a decimal here. An empty part counts as 0,
            // so "10:" is ten minutes.
            const std::optional<double> number = part.isEmpty() ? 0 : parsePartOfDuration(part, 1000);
            if (!number || parts.size() > 3)
                return std::nullopt;
            // "10:00.5" gives 10, then 10 * 60 + 0.5 = 600.5 seconds.
            sum = sum * 60 + *number;
        }
        return sum * 1000;
    }
    static const QRegularExpression pattern("(\\PL*)(\\pL*)");
    // A number without any unit before or after it is in milliseconds.
    double size = 1;
    for (const QRegularExpressionMatch &part : pattern.globalMatch(typed)) {
        // The pattern also matches the empty text at the end, which is not a part.
        if (part.capturedLength() == 0)
            break;
        // "1 h 30" is an hour and 30 minutes.
        size = part.capturedLength(2) ? millisecondsIn(part.captured(2)) : size > 1000 ? size / 60 : 1;
        const std::optional<double> number = parsePartOfDuration(part.captured(1), size);
        if (!number || size == 0)
            return std::nullopt;
        sum += *number * size;
    }
    return typed.isEmpty() ? std::nullopt : std::optional(sum);
}
