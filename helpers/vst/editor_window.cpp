/*
 * Provides the X11 window that hosts a plug-in's editor, and its event loop. All functions share
 * one display connection, opened on first use, so HasDisplay has to succeed before a window is
 * created. Run alternates between handling window events and the caller's idle function until the
 * user closes the window.
 */
#include "editor_window.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <poll.h>

static Display *SharedDisplay()
{
    static Display *const display = XOpenDisplay(nullptr);
    return display;
}

bool HasDisplay()
{
    return SharedDisplay() != nullptr;
}

EditorWindow::EditorWindow(const std::string &title)
    : display_(SharedDisplay()),
      window_(XCreateSimpleWindow(display_, DefaultRootWindow(display_), 0, 0, 640, 400, 0, 0, 0))
{
    // By default, a failed request of an editor would end the program.
    XSetErrorHandler([](Display *, XErrorEvent *) { return 0; });
    XStoreName(display_, window_, title.c_str());
    XChangeProperty(display_, window_, XInternAtom(display_, "_NET_WM_NAME", False),
                    XInternAtom(display_, "UTF8_STRING", False), 8, PropModeReplace,
                    reinterpret_cast<const unsigned char *>(title.data()), static_cast<int>(title.size()));
    // The editor has its own connection to the X server, which must already know the window.
    XSync(display_, False);
}

void EditorWindow::Resize(int width, int height)
{
    if (width <= 0 || height <= 0)
        return;
    XSizeHints hints = {};
    // Equal minimum and maximum sizes ask the window manager not to let the user resize the
    // window.
    hints.flags = PMinSize | PMaxSize;
    hints.min_width = hints.max_width = width;
    hints.min_height = hints.max_height = height;
    XSetWMNormalHints(display_, window_, &hints);
    XResizeWindow(display_, window_, static_cast<unsigned>(width), static_cast<unsigned>(height));
    XSync(display_, False);
}

void EditorWindow::Run(const std::function<void()> &idle)
{
    // Without this protocol, the window manager would typically cut the connection on closing, and
    // Run could not return to its caller.
    Atom close = XInternAtom(display_, "WM_DELETE_WINDOW", False);
    XSetWMProtocols(display_, window_, &close, 1);
    XMapRaised(display_, window_);
    for (;;) {
        while (XPending(display_)) {
            XEvent event;
            XNextEvent(display_, &event);
            if (event.type == ClientMessage && static_cast<Atom>(event.xclient.data.l[0]) == close)
                return;
        }
        idle();
        constexpr int frameMs = 16;
        // Waits for the next event, but at most 16 ms, so idle runs about 60 times a second even
        // without any.
        pollfd connection = {ConnectionNumber(display_), POLLIN, 0};
        poll(&connection, 1, frameMs);
    }
}
