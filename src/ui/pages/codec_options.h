#pragma once

#include "ui/pages/form.h"
#include "ui/pages/tables/module_options.h"

// The options that decoders and encoders publish, as groups of pop-ups. It is as high as its rows: put it
// into a scroll area.
class ZKTCodecOptions : public Form
{
public:
    explicit ZKTCodecOptions(CodecOptionGroups groups = {}, QWidget *parent = nullptr);

    [[nodiscard]] bool panelCommit();   // stores what the user changed
};
