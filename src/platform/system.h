#pragma once

#include <string>

inline constexpr const char *PlatformName = "Linux";
#if defined(__x86_64__)
inline constexpr const char *ProcessorName = "x86_64";
#elif defined(__aarch64__)
inline constexpr const char *ProcessorName = "arm64";
#endif

struct SystemVersion {
    std::string Description;   // the name given by the distribution
    int Major = 0;             // 0 if the system has no version number
    int Minor = 0;
};
SystemVersion GetSystemVersion();
