#pragma once

#include "tasks/tag_only.h"

// "[ID Tag Update]": changes the tags of the source file by the rules of src/tagging/, and writes them anew
// as the settings for its format say.
class clEncoder_IDTagUpdate : public clEncoder_TagOnly
{
protected:
    bool Begin(STQxEncoderFluid &fluid) override;
};
