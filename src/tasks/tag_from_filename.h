#pragma once

#include "tasks/tag_only.h"

// "[Tag From Filename]": reads tags from the path of the source file and writes them to the file.
// "dropidtags" removes all other tags.
class clEncoder_TagFromFilename : public clEncoder_TagOnly
{
protected:
    bool Begin(STQxEncoderFluid &conversion) override;
};
