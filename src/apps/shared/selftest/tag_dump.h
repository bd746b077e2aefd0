#pragma once

#include "core/text/text.h"

// Both functions describe what the decoder reads from an audio file as text, with a line "name=value" for
// each field in the sections [tags], [props] and [info]. They return an exit status.

int ReadTagsCommand(const XStr &audioPath, const XStr &textPath);   // writes the text to a file
// Checks that the audio file has every field that the text file lists. If the text file has several lines
// with the same name, one match is enough.
int TestTagsCommand(const XStr &audioPath, const XStr &textPath);
