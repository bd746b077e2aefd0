#include "engine/worker/run_control.h"

#include <cerrno>
#include <csignal>
#include <system_error>

#include <sys/epoll.h>
#include <unistd.h>

namespace
{

// Set by the signal handler, which may do little more than write to a pipe.
XEvent interrupted;

void Interrupt(int)
{
    interrupted.Set();
    alarm(30);   // ends a process that hangs on a lost network share
}

// Returns one descriptor that is readable while either event is set.
KL::aborter SetByEither(const XEvent &first, const XEvent &second)
{
    const clFD either(epoll_create1(EPOLL_CLOEXEC));
    for (const XEvent *event : {&first, &second}) {
        epoll_event wanted = {.events = EPOLLIN, .data = {}};
        epoll_ctl(either.fd(), EPOLL_CTL_ADD, event->Descriptor(), &wanted);
    }
    return KL::aborter(either.fd());
}

}   // namespace

RunControl::RunControl(const ReportChannel &channel) : channel_(channel)
{
    interrupted.Open();
    goOn_.Open();
    goOn_.Set();
    signal(SIGPIPE, SIG_IGN);
    for (const int number : {SIGINT, SIGTERM, SIGHUP})
        if (signal(number, Interrupt) == SIG_IGN)
            signal(number, SIG_IGN);   // the parent process, such as nohup, had it ignored
}

void RunControl::OpenEvents(const WorkerCommand &command)
{
    const auto open = [](XEvent &event, const XStr &name, const XStr &descriptor) {
        if (!name.IsEmpty())
            event.Open(name);
        if (!descriptor.IsEmpty())
            event.Attach({clFD::dupOf(static_cast<int>(descriptor.ToInt64())), clFD()});
    };
    open(quit_, command.QuitEvent, command.QuitDescriptor);
    open(goOn_, command.PauseEvent, command.PauseDescriptor);
    open(failEvent_, command.FailEvent, {});
    if (!command.FailEvent.IsEmpty() && !failEvent_.IsOpen())   // incomplete audio would count as complete
        throw std::system_error(errno, std::generic_category(), "Error opening the event of the caller");
    aborter_ = SetByEither(interrupted, quit_);
    abortScope_.emplace(*aborter_);
}

bool RunControl::WaitFor(int descriptor, uint32_t timeoutMs) const
{
    // poll() always reports an error on a pipe that has no reader.
    pollfd entries[] = {{channel_.ParentDescriptor(), 0, 0},
                        {interrupted.Descriptor(), POLLIN, 0},
                        {quit_.Descriptor(), POLLIN, 0},
                        {descriptor, POLLIN, 0}};
    return PollFor(entries, std::size(entries), descriptor < 0 ? 0 : timeoutMs) >= 0 && !entries[0].revents &&
           !entries[1].revents && !entries[2].revents;
}
