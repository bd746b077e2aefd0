#pragma once

#include "effects/bases/file_action.h"

// "Conditional Encoding": does nothing in a worker. Its options are a rule that decides, before any worker
// starts, whether a file is converted, copied or skipped.
class clDSP_ConditionalEncoding : public FileAction
{
};
