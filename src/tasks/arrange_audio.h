#pragma once

#include "core/files/placement.h"
#include "engine/bases/effect.h"
#include "tasks/tag_only.h"

// "[Arrange Audio]": moves the source file to the path that a naming pattern ("naming") gives it below a
// folder ("root"). Options also move the pictures of its old folder ("extablumart") and remove folders that
// are empty afterwards ("rmvemptyfolders").
class clEncoder_ArrangeAudio : public clEncoder_TagOnly
{
protected:
    const EncoderDescription &Describe() const override;
    void PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) override;
    bool Begin(STQxEncoderFluid &conversion) override;
};

// "_ArrangeAudio": at the end of a batch, moves the files whose new names were taken. Some of these names
// belonged to files of the batch that have been moved meanwhile, or are also waiting.
class clDSP_ArrangeAudio : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;
};
