#pragma once

#include "ui/pages/form.h"
#include "ui/pages/tables/module_options.h"

// Shows the options that decoders and encoders publish, as groups of pop-ups. It always has the height of all
// its rows, so put it into a scroll area.
class ZKTCodecOptions : public Form
{
public:
    explicit ZKTCodecOptions(CodecOptionGroups groups = {}, QWidget *parent = nullptr);

    [[nodiscard]] bool panelCommit();   // stores the user's changes
};
