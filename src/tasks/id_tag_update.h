#pragma once

#include "tasks/tag_only.h"

// "[ID Tag Update]": changes the tags of the source file by the rules of src/tagging/.
class clEncoder_IDTagUpdate : public clEncoder_TagOnly
{
protected:
    void PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) override;
    bool Begin(STQxEncoderFluid &conversion) override;
};
