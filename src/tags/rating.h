#pragma once

#include "core/text/text.h"

// In NTag, ratings are numbers from 0 to 10. Other programs use several ranges.
enum class RatingRange { To5, To10, To100 };   // the numbers are those of the settings

// Numbers from 6 to 9 count as 0 to 10, and those from 10 as 0 to 100, unless the range says that 10 is the
// best. Both functions return texts that are no number unchanged, such as "★★★★".
XStr ReadRating(const XStr &text, RatingRange range = RatingRange::To5);
// For formats in which this program stores ratings as they are in NTag.
XStr ReadPlainRating(const XStr &text);
XStr WriteRating(const XStr &rating, RatingRange range = RatingRange::To5);

// Returns the rating that the user means by a typed or pasted text such as "3.5". Texts that don't begin with
// a number of stars stay as they are.
XStr RatingFromStars(const XStr &text);
