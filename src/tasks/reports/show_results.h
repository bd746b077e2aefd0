#pragma once

#include "core/memory.h"
#include "engine/bases/effect.h"

// The base of effects that leave the audio alone and, when a batch has ended, show the user what its workers
// have written together.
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
