#pragma once

#include "images/image_info.h"

#include "core/memory.h"

// Functions for encoded pictures, as stored in tags. They return false and change nothing if a picture can't
// be decoded.

// Converts a picture of any format to JPEG or PNG.
bool ConvertImageBytes(XMem &file, XImageInfo::Format format);

bool IsJPEGOrPNG(const XMem &file);
// Converts a picture to JPEG unless it is a JPEG or PNG already: many players show no other formats. Returns
// false if the data is no picture, or none that can be decoded.
bool ConvertToJPEGOrPNG(XMem &file);

// Returns whether the longer side and the size in kilobytes are within the limits. 0 means no limit.
bool FitsLimits(const XMem &file, uint32_t pixelLimit, uint32_t kilobyteLimit);

// Scales a picture down if its longer side exceeds pixelLimit. The result becomes a JPEG with the best
// quality that fits into kilobyteLimit if it was scaled, is neither JPEG nor PNG, or exceeds the limit. A
// JPEG never gets more bytes than it had. 0 means no limit; if both are 0, nothing happens. Returns whether
// the file was changed.
bool ShrinkImageBytes(XMem &file, uint32_t pixelLimit, uint32_t kilobyteLimit);
