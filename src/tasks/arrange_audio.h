#pragma once

#include "tasks/tag_only.h"

// "[Arrange Audio]": moves the source file to where a naming pattern ("naming") puts it below a folder
// ("root"). On request the pictures of its old folder come with it ("extablumart"), and folders that are
// empty then go ("rmvemptyfolders").
class clEncoder_ArrangeAudio : public clEncoder_TagOnly
{
protected:
    bool Begin(STQxEncoderFluid &fluid) override;

private:
    XStr FindRoot() const;
    XStr MakeTarget(const XStr &root, const STQxEncoderFluid &fluid) const;
};
