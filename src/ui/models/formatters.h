#pragma once

#include <QString>

#include <optional>
#include <vector>

// Formatters convert values to the text of cells and fields, and typed text back to values.

// Replaces every decimal separator that users may type (point, comma or Arabic separator) with the given one.
QString replaceDecimalSeparators(QString text, QChar separator);

struct ZKTFileSizeFormatter {
    bool blankIfNull = false;
    QString format(uint64_t bytes) const;
};

// Milliseconds: "1:02:03.004".
struct ZKTTimeFormatter {
    static QString formatValueMS(uint64_t milliseconds, bool forceHours);
    static QString format(uint64_t milliseconds) { return formatValueMS(milliseconds, true); }
    static std::optional<uint64_t> parse(const QString &text);
};

// Whole seconds: "3:42".
struct CDTimeFormatter {
    static QString format(uint64_t seconds);
    static std::optional<uint64_t> parse(const QString &text);
};

// Shows leading and trailing blanks of free text as dots. Only the first line is shown unless more are
// allowed.
struct QXTrailingDotsFormatter {
    bool allowMultipleLines = false;
    QString format(const QString &text) const;
};

struct ZKTDecibelFormatter {
    std::optional<double> minValue = {};
    std::optional<double> maxValue = {};
    QString unit = "dB";
    QString format(double decibels) const;
    double parse(const QString &text) const;
};

struct ZKTFrequencyFormatter {
    std::optional<int64_t> minValue = {};
    std::optional<int64_t> maxValue = {};
    static QString format(int64_t hertz);
    int64_t parse(const QString &text) const;
};

QString formatCount(int64_t count, const char *noun);        // "1 file", "2 files"
QString formatNumbers(const std::vector<int64_t> &sorted);   // "1, 3 to 5"

// Ratings are numbers from 0 to 10, shown as five stars.
QString describeRating(double rating);   // "3.5 stars", "Not Rated"

struct ZKTHexFormatter {
    std::optional<int> digits = {};
    QString format(uint64_t value) const;
    static uint64_t parse(const QString &text);
};
