#pragma once

#include "core/exceptions.h"

namespace lib4pm
{

// The base class of all exceptions of the MP4 library.
class exception : public std::runtime_error
{
public:
    using std::runtime_error::runtime_error;
};

VELLUMSONG_EXCEPTION(exception_truncation, exception, "invalid or incomplete data");
VELLUMSONG_EXCEPTION(exception_out_of_range, exception, "array access out of range");
VELLUMSONG_EXCEPTION(exception_invalid_timescale, exception, "invalid time scale value");
VELLUMSONG_EXCEPTION(exception_overflow, exception, "overflow");

// The file can't be changed in this way without breaking offsets. Another way may work.
class exception_cannot_relocate : public exception
{
public:
    explicit exception_cannot_relocate(const char *message = "relocate failure") : exception(message) {}
};

}   // namespace lib4pm
