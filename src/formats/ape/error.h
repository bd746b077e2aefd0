/*
 * Holds the fixed error texts for Monkey's Audio and builds the one for failed writes, which
 * varies with the system's error.
 */
#pragma once

#include <cerrno>
#include <cstring>
#include <stdexcept>
#include <string>

// The messages of the exceptions for Monkey's Audio files.
namespace ApeError
{

constexpr const char *Read = "Error: I/O read error";
constexpr const char *InvalidFile = "Error: Invalid Input File";
constexpr const char *BitDepth = "Error: Input file unsupported bit depth";
constexpr const char *Channels = "Error: Input file unsupported channel count";
constexpr const char *TooSmall = "Error: Input file too small";
constexpr const char *Checksum = "Error: Invalid checksum";
constexpr const char *OldVersion = "Error: Unsupported older compression version";
constexpr const char *TooMuchData = "Error: APE compress too much data";

// Adds the reason from errno.
inline std::runtime_error Write()
{
    // Call it directly after the failed write, before anything else changes errno. It only returns
    // the exception, so the caller has to throw it.
    return std::runtime_error(std::string("Error: I/O write error: ") + strerror(errno));
}

}   // namespace ApeError
