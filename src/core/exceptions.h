/*
 * Defines the exception classes of the program through one macro, each with a default text that
 * the thrower can replace. All of them derive from std::runtime_error, directly or through another
 * class, so one handler for it catches them all.
 */
#pragma once

#include <stdexcept>
#include <string>

namespace KL
{

// Defines an exception class with a default message.
#define VELLUMSONG_EXCEPTION(name, base, message)                                                            \
    class name : public base                                                                                 \
    {                                                                                                        \
    public:                                                                                                  \
        explicit name(const std::string &text = message) : base(text) {}                                     \
    }

// The macro ends without a semicolon, so each use adds its own.
VELLUMSONG_EXCEPTION(invalid_input, std::runtime_error, "invalid input");
VELLUMSONG_EXCEPTION(user_abort, std::runtime_error, "user abort");
VELLUMSONG_EXCEPTION(function_interrupted, std::runtime_error, "function interrupted");
VELLUMSONG_EXCEPTION(file_access_error, std::runtime_error, "file access error");
// A handler for file_access_error catches this as well, so a special handler for missing files
// must come before it.
VELLUMSONG_EXCEPTION(file_not_found, file_access_error, "file not found");
VELLUMSONG_EXCEPTION(bug_check, std::runtime_error, "bug check");
// Its base std::overflow_error is itself a std::runtime_error.
VELLUMSONG_EXCEPTION(overflow, std::overflow_error, "overflow");
VELLUMSONG_EXCEPTION(network_error, std::runtime_error, "network error");
VELLUMSONG_EXCEPTION(network_error_timeout, network_error, "network timeout");

}   // namespace KL
