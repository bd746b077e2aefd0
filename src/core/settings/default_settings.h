#pragma once

#include "core/settings/settings.h"

// During the lifetime of this object, the thread sees no settings, so that all defaults apply.
class XRegistryDefaults : public XRegistrySnapshot
{
public:
    XRegistryDefaults();
};
