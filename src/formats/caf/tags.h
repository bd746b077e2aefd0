#pragma once

#include "formats/caf/handler.h"

// Gives a file, whose chunks the handler has read, an information chunk with just these tags; none when there
// are none. The settings say where a new one goes and how much room it gets.
[[nodiscard]] bool WriteCAFInfoChunk(XFile &file, const clCAFHandler &handler, const NTag &tags);
