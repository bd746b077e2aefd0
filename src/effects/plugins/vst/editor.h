#pragma once

#include "effects/plugins/vst/installed.h"

struct VSTEditorResult {
    enum { Saved, NoEditor, Cancelled, Failed } Outcome;
    XStr Text = {};   // the new options, or an error message
};

// Shows the plug-in's editor in the helper program, and waits until the user closes it or the descriptor
// becomes readable. Options are the base64 text of the plug-in's state.
VSTEditorResult RunVSTEditor(const QXVSTEffect &effect, const XStr &options, int cancelDescriptor);
