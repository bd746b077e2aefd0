#pragma once

#include "core/json.h"

#include <optional>

// Saves the application's support folder (settings, profiles, lists) in a tar archive, and restores it. Every
// path in the archive starts with the name of that folder. Settings that name folders in the home folder of
// the exporting user then name those of the importing one.

struct ConfigurationFailure {
    XStr Message;
    XStr Reason = {};
};

// Leaves out the titles of known discs, interrupted rips, mount points, downloaded updates and the proxy
// password. On failure, an existing archive stays unchanged.
[[nodiscard]] std::optional<ConfigurationFailure> ExportConfiguration(const XStr &archive);

// Checks an archive and extracts it beside the support folder. Only Install changes the support folder.
class ConfigurationImport
{
public:
    explicit ConfigurationImport(const XStr &archive);
    ~ConfigurationImport();   // deletes the extracted files, or the old support folder after Install
    ConfigurationImport(const ConfigurationImport &) = delete;
    ConfigurationImport &operator=(const ConfigurationImport &) = delete;

    // The settings in the archive, which may be from a stranger. Empty if the extraction failed.
    const XJSON::AnyType &Settings() const { return settings_; }
    const std::optional<ConfigurationFailure> &Failure() const { return failure_; }

    // Replaces the support folder, except for the titles of known discs and interrupted rips. Returns the
    // reason if that, or the extraction before it, failed.
    [[nodiscard]] std::optional<ConfigurationFailure> Install();

private:
    std::optional<ConfigurationFailure> Extract(const XStr &archive);
    void KeepLocalFiles(const XStr &old);

    XStr target_;
    XStr staging_;
    XJSON::AnyType settings_;
    std::optional<ConfigurationFailure> failure_;
};
