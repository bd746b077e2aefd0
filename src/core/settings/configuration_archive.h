#pragma once

#include "core/text/text.h"

#include <optional>

// The application's support folder (settings, profiles, lists) as one tar archive, in which every path begins
// with that folder's name.

struct ConfigurationFailure {
    XStr Message;
    XStr Reason = {};
};

// Without caches, downloaded updates and the proxy password. After a failure an older archive is still there.
[[nodiscard]] std::optional<ConfigurationFailure> ExportConfiguration(const XStr &archive);

// Checks an archive and extracts it beside the support folder, which stays untouched until Install.
class ConfigurationImport
{
public:
    explicit ConfigurationImport(const XStr &archive);
    ~ConfigurationImport();   // deletes what was extracted, or the folder that it replaced
    ConfigurationImport(const ConfigurationImport &) = delete;
    ConfigurationImport &operator=(const ConfigurationImport &) = delete;

    // Swaps the folders; or says why that, or the extraction before, failed.
    [[nodiscard]] std::optional<ConfigurationFailure> Install();

private:
    std::optional<ConfigurationFailure> Extract(const XStr &archive);

    XStr target_;
    XStr staging_;
    std::optional<ConfigurationFailure> failure_;
};
