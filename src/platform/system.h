#pragma once

#include <string>

inline constexpr const char *PlatformName = "Linux";
#if defined(__x86_64__)
inline constexpr const char *ProcessorName = "x86_64";
#elif defined(__aarch64__)
inline constexpr const char *ProcessorName = "arm64";
#endif

struct SystemVersion {
    std::string Description;   // as its makers write it
    int Major = 0;             // 0 when it has no number
    int Minor = 0;
};
SystemVersion GetSystemVersion();
