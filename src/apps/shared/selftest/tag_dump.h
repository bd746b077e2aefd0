#pragma once

#include "core/text/text.h"

// What the modules read from an audio file, as a text that can be kept and compared: the sections [tags],
// [props] and [info], a line "name=value" for each field. Both answer an exit status.

int ReadTagsCommand(const XStr &audioPath, const XStr &textPath);   // writes the text
// Whether the file has every line of the text. Of lines with the same name one is enough.
int TestTagsCommand(const XStr &audioPath, const XStr &textPath);
