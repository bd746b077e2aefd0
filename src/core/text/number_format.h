#pragma once

#include "core/text/text.h"

// Numbers as the user reads them. Style 0 is the form of the user's locale, any other the fixed one: 1,234.5.

struct STNumberFormat {
    XStr ThousandSeparator = L",";
    XStr DecimalSeparator = L".";
    XStr TimeSeparator = L":";
};

// Asked for once: a locale that changes while the program runs is not seen.
const STNumberFormat &LocaleNumberFormat();

XStr ApplyNumberFormat(std::wstring_view plainDecimal, int style);
XStr FormatInteger(int64_t value, int style);
XStr FormatDecimal(double value, int decimals, bool keepZeros, int style);
XStr FormatFileSize(int64_t bytes, bool forceKB, int style);

// Style 0 is in words (1 hour 2 minutes), 4 the same without milliseconds; 1 to 3 are clock times: 1:02:03,
// 01:02:03 and 01:02:03.000.
XStr FormatDuration(int64_t milliseconds, int style);
