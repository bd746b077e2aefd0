#pragma once

#include "core/json.h"

#include <functional>

// The settings file, which all processes of an application share. Every change replaces the whole file.
// Reading therefore needs no lock, and if a process is killed, either the old or the new file is
// complete.

// Changes the settings and returns whether anything was changed.
using SettingsChange = std::function<bool(XJSON::Object &root)>;

XStr GetSettingsPath();
std::shared_ptr<const XJSON::AnyType> ReadSettings();
// Saves all changes or none. Returns false if saving fails.
bool ChangeSettings(const std::vector<SettingsChange> &changes);
// Explains to the user why the stored settings could not be read; empty if there is no problem.
XStr DescribeSettingsProblem();
