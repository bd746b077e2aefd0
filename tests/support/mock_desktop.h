/*
 * Points both D-Bus addresses of the test process at a socket in a scratch folder. The constructor
 * starts the bus first and then waits until each mock owns its name, so that a test's first call
 * finds a receiver. The mocks log into the folder, where Calls reads the text back.
 */
#pragma once

#include "core/process/child_process.h"
#include "support/scratch_folder.h"

#include <csignal>
#include <list>

// Starts a private D-Bus that replaces the session bus and the system bus, with mocks of logind and of a
// notification daemon.
class MockDesktop
{
public:
    MockDesktop()
    {
        const std::string address = "unix:path=" + folder_ / "bus";
        for (const char *name : Variables)
            setenv(name, address.c_str(), true);
        // The system's own configuration would start its desktop services.
        folder_.Run("echo '<busconfig><type>session</type><listen>" + address +
                    "</listen><policy context=\"default\"><allow send_destination=\"*\" eavesdrop=\"true\"/>"
                    "<allow eavesdrop=\"true\"/><allow own=\"*\"/></policy></busconfig>' > bus.conf");
        Start("dbus-daemon --config-file=bus.conf --nosyslog");
        folder_.Run(WaitCommand("test -S bus"));
        Start("/usr/bin/python3 -m dbusmock --template logind --logfile logind");
        Start("/usr/bin/python3 -m dbusmock --template notification_daemon --logfile notifications");
        for (const std::string name : {"org.freedesktop.login1", "org.freedesktop.Notifications"})
            folder_.Run(WaitCommand("dbus-send --print-reply --dest=org.freedesktop.DBus / "
                                    "org.freedesktop.DBus.GetNameOwner string:" +
                                    name));
    }
    ~MockDesktop()
    {
        // The processes are reaped here, before the members are destroyed and the folder with
        // their files is removed.
        for (XWorkerProcess &process : processes_) {
            kill(process.m_Process, SIGKILL);
            process.Wait(WaitForever);
        }
        // Later connections fail instead of reaching the user's desktop.
        for (const char *name : Variables)
            setenv(name, "unix:path=/nonexistent", true);
    }

    // Returns all method calls so far with their arguments, one per line.
    std::string Calls() const { return folder_.Run("cat logind notifications"); }

private:
    static constexpr const char *Variables[] = {"DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS"};

    // The condition is placed inside single quotes, so it can't contain any itself. After 120
    // seconds, timeout exits with an error, which Run reports as a test failure.
    static std::string WaitCommand(const std::string &condition)
    {
        return "timeout 120 sh -c 'until " + condition + "; do sleep 0.05; done'";
    }
    void Start(const std::string &command)
    {
        // With exec, the program takes the place of the shell, so the destructor's kill reaches
        // the program itself.
        const XStr line = PathFromOS("cd " + folder_ / "" + " && exec " + command + " >/dev/null 2>&1");
        EXPECT_TRUE(processes_.emplace_back().Start({L"/bin/sh", L"-c", line.c_str()}, 0));
    }

    ScratchFolder folder_;
    std::list<XWorkerProcess> processes_;
};
