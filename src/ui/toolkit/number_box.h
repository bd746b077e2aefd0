#pragma once

#include <QDoubleSpinBox>

// A field for a number. Omits trailing zeros, and can show stored values outside the range.
class NumberBox : public QDoubleSpinBox
{
public:
    NumberBox(double minimum, double maximum, int decimals = 0);

    void showValue(double number);

protected:
    QValidator::State validate(QString &text, int &position) const override;
    void fixup(QString &text) const override;
    QString textFromValue(double number) const override;

private:
    QChar decimalSign() const { return locale().decimalPoint().front(); }
    QString withoutFraction(QString text) const;

    const double minimum_, maximum_;
};
