#pragma once

// During the lifetime of this object, the thread sees no settings, so that all defaults apply.
class XRegistryDefaults
{
public:
    XRegistryDefaults();
    ~XRegistryDefaults();
    XRegistryDefaults(const XRegistryDefaults &) = delete;
    XRegistryDefaults &operator=(const XRegistryDefaults &) = delete;
};
