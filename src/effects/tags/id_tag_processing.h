#pragma once

#include "core/md5.h"
#include "engine/bases/effect.h"

// "ID Tag Processing": changes the tags of the output by the rules of src/tagging/. Checksums of the audio
// are written to the fields that "crcemb" and "md5emb" name.
class clDSP_IDTagProcessing : public clDSP
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::KeepsSound || name == Property::ChangesOnlyTags || clDSP::Get(name, value);
    }
    bool BeginConversion(STQxEncoderFluid &conversion, const XStr &options) override;
    bool PassAudioBlock(STQxAudioBlock &block) override;
    bool EndConversion(STQxEncoderFluid &conversion) override;

protected:
    void PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) const override;

private:
    XStr crcField_;
    XStr md5Field_;
    uint32_t crc_ = 0;
    MD5Context md5_;
};
