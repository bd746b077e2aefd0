#pragma once

#include "core/application.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "support/scratch_folder.h"

#include <cstdlib>

// A temporary folder for the files of a test, with its own settings and application data.
class SettingsFolder : public ScratchFolder
{
public:
    SettingsFolder()
    {
        setenv("_APPDATA_OVERRIDE", (*this / "data").c_str(), true);
        SetAppFolder(L"Vellumsong", true);
        XRegistry::SetFileLocation(PathFromOS(*this / "XRegistry"), true);
        XRegistry::SetDefaultRoot(SettingsHive, BuildSettingsKeyPath());
    }
};
