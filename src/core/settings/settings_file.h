#pragma once

#include "core/json.h"

#include <functional>

// The file behind the settings, which all processes of an application share. Every change replaces it by a
// new one, so that reading needs no lock and a process that is killed leaves either the old one or the new
// one.

// Changes the tree and answers whether it did.
using SettingsChange = std::function<bool(XJSON::Object &root)>;

XStr GetSettingsPath();
std::shared_ptr<const XJSON::AnyType> ReadSettings();
// All changes or none; false when they are not on the disk.
bool ChangeSettings(const std::vector<SettingsChange> &changes);
// Why this process runs without the settings that were stored, for the user; empty when it has them.
XStr DescribeSettingsProblem();
