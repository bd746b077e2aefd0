#include "tags/rating.h"

#include <cmath>

namespace
{

constexpr int64_t MaxRating = 10;

bool IsNumber(const XStr &text)
{
    return !text.IsEmpty() && text.Text().find_first_not_of(L"0123456789.") == std::wstring::npos;
}

// A file with ratings from 0 to 10 may also contain some from 0 to 5, from before the setting was changed. So
// small numbers are written with a decimal place, as "4.0", if they mean 0 to 10.
constexpr double MaxAmbiguous = 5;
constexpr std::wstring_view Mark = L".0";

}   // namespace

XStr ReadRating(const XStr &text, RatingRange range)
{
    const double number = ParseDouble(text);
    if (!IsNumber(text) || number > 100)
        return text;
    // A plain 10 is half a star to the programs that write 20 for a whole one, and these are many. Hardly any
    // program but this one writes 0 to 10.
    const bool isClear = number > MaxAmbiguous && number < MaxRating;
    const bool isTo10 =
        isClear || (range == RatingRange::To10 && (number == MaxRating || text.EndsWith(Mark)));
    const double rating = isTo10 ? number : number > MaxAmbiguous ? number / 10 : number * 2;
    return XStr::FromInt64(static_cast<int64_t>(rating));
}

XStr ReadPlainRating(const XStr &text)
{
    return text.ToInt64() > MaxRating ? ReadRating(text) : text;
}

XStr WriteRating(const XStr &text, RatingRange range)
{
    const int64_t rating = text.ToInt64();
    if (!IsNumber(text) || rating > MaxRating)
        return text;
    if (range == RatingRange::To5)
        return XStr::FromDouble(static_cast<double>(rating) * 0.5, 1);
    if (range == RatingRange::To100)
        return XStr::FromInt64(rating * 10);
    return XStr::FromInt64(rating) + (rating <= MaxAmbiguous ? Mark : L"");
}

XStr RatingFromStars(const XStr &text)
{
    constexpr double maxStars = 5;
    XStr number = text;
    number.Replace(L",", L".");   // the decimal separator of many languages
    const double stars = ParseDouble(number);
    if (stars > 0 && stars <= maxStars)
        return XStr::FromInt64(std::lround(stars * 2));
    return text == L"0" ? XStr() : text;
}
