#pragma once

#include "core/memory.h"
#include "engine/bases/effect.h"

// The base class of effects that don't process audio, but open the common report of all workers at the end of
// a batch.
class clDSP_ShowResults : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;

protected:
    virtual bool ReadResults(const XStr &batchFolder, XMem &results) const = 0;
};

// "_AudioInfoShowResults", for "[Audio Info]".
class clDSP_AudioInfoShowResults : public clDSP_ShowResults
{
protected:
    bool ReadResults(const XStr &batchFolder, XMem &results) const override;
};

// "_CalcAudioCRCShowResults", for "[Calculate Audio CRC]".
class clDSP_CalcAudioCRCShowResults : public clDSP_ShowResults
{
protected:
    bool ReadResults(const XStr &batchFolder, XMem &results) const override;
};
