#pragma once

#include <functional>
#include <string>

struct _XDisplay;

bool HasDisplay();

// The X11 window in which a plug-in places its editor.
class EditorWindow
{
public:
    explicit EditorWindow(const std::string &title);

    void *Handle() const { return reinterpret_cast<void *>(window_); }
    void *Connection() const { return display_; }
    void Resize(int width, int height);
    // Shows the window until the user closes it.
    void Run(const std::function<void()> &idle);

private:
    _XDisplay *display_;
    unsigned long window_;
};
