#pragma once

#include "images/image_info.h"

#include "core/memory.h"

// Pictures that stay encoded, as tags hold them. A file that cannot be decoded is left as it is, and the
// answer is false.

// Turns a picture of any format into JPEG or PNG.
bool ConvertImageBytes(XMem &file, XImageInfo::Format format);

// Whether a picture's larger side and its size in kilobytes stay within these limits. 0 is no limit.
bool FitsLimits(const XMem &file, uint32_t pixelLimit, uint32_t kilobyteLimit);

// Scales a picture down whose larger side exceeds pixelLimit. What was scaled, is neither JPEG nor PNG, or
// takes more than kilobyteLimit becomes a JPEG of the best quality that fits. A limit of 0 does not count;
// without any, nothing happens. Answers whether the file changed.
bool ShrinkImageBytes(XMem &file, uint32_t pixelLimit, uint32_t kilobyteLimit);
