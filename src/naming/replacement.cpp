#include "naming/replacement.h"

#include "core/settings/settings.h"
#include "naming/file_naming.h"

// Each application has settings of its own, with a name of its own for this one.
XStr FileNameReplacement()
{
    for (const wchar_t *name :
         {L"FileNameChrReplace", L"zKTFileNameChrReplace", L"CDRipperFileNameChrReplace"})
        if (XStr pairs = XRegistry::GetString(name); !pairs.IsEmpty())
            return pairs;
    return ZKTFileNaming::defaultReplacement;
}
