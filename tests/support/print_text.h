#pragma once

#include "core/text/text.h"

#include <ostream>

// Prints the text in the message of a failed comparison.
inline void PrintTo(const XStr &text, std::ostream *out)
{
    *out << '"' << text.ToUTF8() << '"';
}
