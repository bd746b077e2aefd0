#pragma once

#include "core/text/text.h"

#include <ostream>

// Lets a failed comparison show the texts.
inline void PrintTo(const XStr &text, std::ostream *out)
{
    *out << '"' << text.ToUTF8() << '"';
}
