#pragma once

#include "engine/bases/effect.h"

// "Force Non-Live": does nothing itself, but makes the worker render the whole audio before it encodes.
class clDSP_ForceNonLive : public clDSP
{
protected:
    bool IsLive(const XListElementValue &) const override { return false; }
};
