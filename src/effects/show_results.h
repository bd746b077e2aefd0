#pragma once

#include "core/memory.h"
#include "engine/effect.h"

// The base of effects that leave the audio alone and, when a batch has ended, show the user what its workers
// have written together.
class clDSP_ShowResults : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;

protected:
    virtual XMem ReadResults(const XStr &batchFolder) const = 0;
};

// "_AudioInfoShowResults", for "[Audio Info]".
class clDSP_AudioInfoShowResults : public clDSP_ShowResults
{
protected:
    XMem ReadResults(const XStr &batchFolder) const override;
};

// "_CalcAudioCRCShowResults", for "[Calculate Audio CRC]".
class clDSP_CalcAudioCRCShowResults : public clDSP_ShowResults
{
protected:
    XMem ReadResults(const XStr &batchFolder) const override;
};
