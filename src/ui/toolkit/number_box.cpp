/*
 * Edits a number in a spin box whose range grows for values set from code. Text passes through
 * validate while the user types and through fixup when it has to be completed, and both reduce a
 * whole number's text in the same way.
 */
#include "ui/toolkit/number_box.h"

#include "ui/models/formatters.h"
#include "ui/models/text.h"

#include <QRegularExpression>

#include <cmath>

NumberBox::NumberBox(double minimum, double maximum, int decimals) : minimum_(minimum), maximum_(maximum)
{
    setDecimals(decimals);
    setRange(minimum, maximum);
    setFocusPolicy(Qt::StrongFocus);
    setCorrectionMode(CorrectToNearestValue);
}

void NumberBox::showValue(double number)
{
    const double lowest = std::min(minimum_, number), highest = std::max(maximum_, number);
    // The range grows but doesn't shrink again: in a field for 0 to 100, showing 150 makes it 0 to
    // 150, and showing 20 afterwards leaves it so.
    if (lowest < minimum() || highest > maximum())
        setRange(lowest, highest);
    // Setting an equal value could rewrite the text that the user is typing.
    if (std::abs(value() - number) > 1e-9)
        setValue(number);
}

// Accepts decimal separators in whole numbers while the user types. If they were ignored, "1.5" would become
// 15.
QValidator::State NumberBox::validate(QString &text, int &position) const
{
    text = replaceDecimalSeparators(text, decimalSign());
    if (decimals() > 0 || !text.contains(decimalSign()))
        return QDoubleSpinBox::validate(text, position);
    // Checks "1.5" as "1", but reports it as unfinished, so that fixup later removes the fraction.
    QString whole = withoutFraction(text);
    return QDoubleSpinBox::validate(whole, position) == QValidator::Invalid ? QValidator::Invalid
                                                                            : QValidator::Intermediate;
}

void NumberBox::fixup(QString &text) const
{
    if (decimals() == 0)
        text = withoutFraction(text);
    QDoubleSpinBox::fixup(text);
}

QString NumberBox::textFromValue(double number) const
{
    return toQ(XStr::FromDouble(number, decimals())).replace('.', locale().decimalPoint());
}

// Removes the fraction of a whole number. A separator before three digits is a thousands separator.
QString NumberBox::withoutFraction(QString text) const
{
    // "1.500" becomes 1500, but "1.2345" becomes 1, since four digits follow the separator.
    static const QRegularExpression group("\\.(\\d{3})(?!\\d)"), fraction("\\.\\d*");
    return replaceDecimalSeparators(std::move(text), '.').replace(group, "\\1").remove(fraction);
}
