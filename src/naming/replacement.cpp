#include "naming/replacement.h"

#include "core/settings/settings.h"
#include "naming/file_naming.h"

static const wchar_t *settingOfApplication = L"zKTFileNameChrReplace";

void SetFileNameReplacementSetting(const wchar_t *name)
{
    settingOfApplication = name;
}

XStr FileNameReplacement()
{
    for (const wchar_t *name : {L"FileNameChrReplace", settingOfApplication})
        if (XStr pairs = XRegistry::GetString(name); !pairs.IsEmpty())
            return pairs;
    return ZKTFileNaming::defaultReplacement;
}
