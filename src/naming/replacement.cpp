#include "naming/replacement.h"

#include "core/settings/settings.h"
#include "naming/file_naming.h"

// Each application has its own settings, and its own name for this one.
XStr FileNameReplacement()
{
    for (const wchar_t *name :
         {L"FileNameChrReplace", L"zKTFileNameChrReplace", L"CDRipperFileNameChrReplace"})
        if (XStr pairs = XRegistry::GetString(name); !pairs.IsEmpty())
            return pairs;
    return ZKTFileNaming::defaultReplacement;
}
