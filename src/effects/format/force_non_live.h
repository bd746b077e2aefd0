#pragma once

#include "effects/bases/file_action.h"

// "Force Non-Live": does nothing itself, but makes the worker render the whole audio before it encodes.
class clDSP_ForceNonLive : public FileAction
{
protected:
    bool IsLive(const XListElementValue &) const override { return false; }
};
