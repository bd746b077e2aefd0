/*
 * Turns numbers, file sizes and durations into text for display. Grouped numbers are first written
 * as plain decimals with a point, and ApplyNumberFormat then puts in the separators, either the
 * user's or the fixed defaults. The user's separators are read at the first request and shared
 * from then on. File sizes and durations are split into units here, and their fractions take the
 * same path as other decimals.
 */
#include "core/text/number_format.h"

#include <langinfo.h>
#include <locale.h>

namespace
{

// Reads the user's locale without activating it for the process, because numbers in files and options must
// not depend on it.
STNumberFormat ReadLocale()
{
    STNumberFormat format;
    // The empty name selects the locale from the environment. If it cannot be loaded, the defaults
    // apply.
    const locale_t locale = newlocale(LC_NUMERIC_MASK | LC_CTYPE_MASK, "", nullptr);
    if (!locale)
        return format;
    const bool utf8 = std::string_view(nl_langinfo_l(CODESET, locale)) == "UTF-8";
    const auto separator = [&](nl_item item) {
        const char *text = nl_langinfo_l(item, locale);
        return (utf8 ? XStr::FromUTF8(text) : XStr::FromAnsi(text)).Left(5);
    };
    const XStr thousands = separator(THOUSEP);
    const XStr decimals = separator(RADIXCHAR);
    // The texts from nl_langinfo_l belong to the locale, so it can be freed only after both have
    // been converted.
    freelocale(locale);
    // The "C" locale has no thousands separator. It means that the user has not chosen any format, so that
    // the defaults remain.
    if (!thousands.IsEmpty() || decimals != L".") {
        format.ThousandSeparator = thousands;
        format.DecimalSeparator = decimals;
    }
    return format;
}

XStr Count(int64_t number, const wchar_t *unit)
{
    return XStr::FromInt64(number) + unit + (number == 1 ? L"" : L"s");
}

XStr DurationInWords(int64_t hours, int64_t minutes, int64_t seconds, int64_t milliseconds)
{
    // At most two neighbouring units are shown: 1 hour, 0 minutes and 30 seconds give just "1
    // hour".
    if (hours)
        return Count(hours, L" hour") + (minutes ? L" " + Count(minutes, L" minute") : L"");
    if (minutes)
        return Count(minutes, L" minute") + (seconds ? L" " + Count(seconds, L" second") : L"");
    if (seconds && milliseconds) {
        // Rounding can remove the fraction, so the noun depends on the rounded text: 1040 ms give
        // "1 second", 1500 ms give 1.5 seconds.
        const XStr rounded = FormatDecimal(
            static_cast<double>(seconds) + static_cast<double>(milliseconds) / 1000, 1, false, 0);
        return rounded + (rounded == L"1" ? L" second" : L" seconds");
    }
    if (seconds)
        return Count(seconds, L" second");
    return milliseconds ? Count(milliseconds, L" mili-second") : L"0";
}

}   // namespace

const STNumberFormat &LocaleNumberFormat()
{
    static const STNumberFormat format = ReadLocale();
    return format;
}

XStr ApplyNumberFormat(std::wstring_view plainDecimal, int style)
{
    static const STNumberFormat fixed;
    const STNumberFormat &format = style == 0 ? LocaleNumberFormat() : fixed;

    XStr whole;
    XStr fraction;
    XStr(plainDecimal).SplitAt(L".", whole, fraction);
    const int64_t firstDigit = whole.StartsWith(L"-") ? 2 : 1;
    // Positions count from 1 and go from right to left, so that an insertion does not move the
    // places still to come: 1234567 gets separators at 5 and then at 2. For -123 the loop would
    // start at 2, which is not beyond firstDigit, so no separator follows the minus sign.
    for (int64_t position = whole.Length() - 2; position > firstDigit; position -= 3)
        whole.Insert(format.ThousandSeparator, position);
    return fraction.IsEmpty() ? whole : whole + format.DecimalSeparator + fraction;
}

XStr FormatInteger(int64_t value, int style)
{
    return ApplyNumberFormat(XStr::FromInt64(value), style);
}

XStr FormatDecimal(double value, int decimals, bool keepZeros, int style)
{
    return ApplyNumberFormat(XStr::FromDouble(value, decimals, keepZeros), style);
}

XStr FormatFileSize(int64_t bytes, bool forceKB, int style)
{
    const double size = static_cast<double>(bytes);
    if (!forceKB) {
        // The largest unit must come first, because the first one that fits is taken.
        for (const auto &[unit, name] : {std::pair(0x1p40, L" TB"), {0x1p30, L" GB"}, {0x1p20, L" MB"}})
            if (size >= unit)
                return FormatDecimal(size / unit, 2, false, style) + name;
        if (bytes < 1024)
            return Count(bytes, L" byte");
    }
    // The cast cuts off the fraction, and adding 0.99 before it rounds up: 1536 bytes give 2.49
    // and thus 2 KB, while 2048 bytes give 2.99 and stay at 2 KB.
    return FormatInteger(static_cast<int64_t>(size / 1024 + 0.99), style) + L" KB";
}

XStr FormatDuration(int64_t milliseconds, int style)
{
    // 3723004 ms are 1 hour, 2 minutes, 3 seconds and a rest of 4 ms. There are no days, so the
    // hours can exceed 23.
    const int64_t hours = milliseconds / 3600000;
    const int64_t minutes = milliseconds / 60000 % 60;
    const int64_t seconds = milliseconds / 1000 % 60;
    const int64_t rest = milliseconds % 1000;
    const STNumberFormat &format = LocaleNumberFormat();
    const XStr &colon = format.TimeSeparator;
    switch (style) {
    case 0:
        return DurationInWords(hours, minutes, seconds, rest);
    // Without hours the minutes come first and get no leading zero, as in 2:03.
    case 1:
        return (hours ? XStr::Printf(L"%lli%s%02lli", hours, colon, minutes) : XStr::FromInt64(minutes)) +
               XStr::Printf(L"%s%02lli", colon, seconds);
    case 2:
        return XStr::Printf(L"%02lli%s%02lli%s%02lli", hours, colon, minutes, colon, seconds);
    case 3:
        return FormatDuration(milliseconds, 2) + XStr::Printf(L"%s%03lli", format.DecimalSeparator, rest);
    case 4:
        return DurationInWords(hours, minutes, seconds, 0);
    default:
        return {};
    }
}
