#pragma once

#include "plugin_host/plugin.h"

#include <memory>

class EditorWindow;

// A VST effect of either version.
class VSTPlugin : public Plugin
{
public:
    virtual std::string GetState() = 0;

    virtual bool HasEditor() = 0;
    virtual void OpenEditor(EditorWindow &window) = 0;
    virtual void Idle() = 0;   // called many times a second while the editor is open
};

std::unique_ptr<VSTPlugin> LoadVST2(const std::string &path);
std::unique_ptr<VSTPlugin> LoadVST3(const std::string &bundle);

void *LoadLibrary(const std::string &path);
