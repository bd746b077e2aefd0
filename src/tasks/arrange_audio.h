#pragma once

#include "core/files/placement.h"
#include "engine/bases/effect.h"
#include "tasks/tag_only.h"

// "[Arrange Audio]": moves the source file to where a naming pattern ("naming") puts it below a folder
// ("root"). On request the pictures of its old folder come with it ("extablumart"), and folders that are
// empty then go ("rmvemptyfolders").
class clEncoder_ArrangeAudio : public clEncoder_TagOnly
{
protected:
    const EncoderDescription &Describe() const override;
    void PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) override;
    bool Begin(STQxEncoderFluid &fluid) override;
};

// "_ArrangeAudio": when all files of a batch have been seen, moves those whose new names were taken. Some
// were the names of others that have moved meanwhile, or that wait as well.
class clDSP_ArrangeAudio : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;
};
