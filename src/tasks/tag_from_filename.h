#pragma once

#include "tasks/tag_only.h"

// "[Tag From Filename]": writes what the path of the source file says into its tags. With "dropidtags" they
// are all that is left of them.
class clEncoder_TagFromFilename : public clEncoder_TagOnly
{
protected:
    bool Begin(STQxEncoderFluid &fluid) override;
};
