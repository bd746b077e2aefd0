#include "ui/models/quantities.h"

#include "ui/models/text.h"

#include <QRegularExpression>

std::optional<double> parseQuantity(const XStr &text, std::span<const QuantityUnit> units)
{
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
