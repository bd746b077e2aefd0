#pragma once

#include "core/files/file.h"

// Puts bytes in the place of others in an open file; what lies behind them moves. Writes no more than has
// changed. A failure, a full disk included, leaves the file as it was. So does a crash: where audio would
// have to move, a new file takes the place, and the descriptor, of one that has a path and is not temporary.
bool ReplaceBytes(XFile &file, int64_t offset, int64_t length, const XMem &bytes);
