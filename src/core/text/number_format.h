#pragma once

#include "core/text/text.h"

// Formats numbers for display. Style 0 follows the user's locale, every other style is fixed: 1,234.5.

struct STNumberFormat {
    XStr ThousandSeparator = L",";
    XStr DecimalSeparator = L".";
    XStr TimeSeparator = L":";
};

// The locale is read once. Later changes have no effect on a running program.
const STNumberFormat &LocaleNumberFormat();

XStr ApplyNumberFormat(std::wstring_view plainDecimal, int style);
XStr FormatInteger(int64_t value, int style);
XStr FormatDecimal(double value, int decimals, bool keepZeros, int style);
XStr FormatFileSize(int64_t bytes, bool forceKB, int style);

// Style 0 uses words (1 hour 2 minutes), style 4 the same without milliseconds. Styles 1 to 3 are 1:02:03,
// 01:02:03 and 01:02:03.000. The last one has the user's decimal separator.
XStr FormatDuration(int64_t milliseconds, int style);
