#pragma once

#include "core/process/helper_program.h"
#include "fetch.h"
#include "support/environment.h"
#include "support/folders.h"

// Runs relay.py during its lifetime.
class Relay
{
public:
    explicit Relay(const std::vector<std::string> &arguments)
    {
        XStrList command = {L"python3"};
        command.Add(PathFromOS(SOURCE_FOLDER "/tests/net/relay.py"));
        for (const std::string &argument : arguments)
            command.Add(PathFromOS(argument));
        char port[6] = "";
        EXPECT_TRUE(program_.Start(command, {.CatchOutput = true}) && program_.Read(port, 5) == 5);
        Port = atoi(port);
    }
    ~Relay() { program_.Kill(); }

    std::string Host() const { return "localhost:" + std::to_string(Port); }
    int Port = 0;

private:
    HelperProgram program_;
};

// Provides a trusted certificate authority, and a folder for scripts that replace the desktop's programs.
class SecureTest : public NetTest
{
protected:
    SecureTest() { MakeAuthority("trusted"); }

    void MakeAuthority(const std::string &name)
    {
        folder.Run("openssl req -x509 -newkey ed25519 -nodes -subj /CN=" + name + " -keyout " + name +
                   ".key -out " + name + ".pem");
    }

    Relay Secure(const HttpServer &server, const std::string &host = "localhost", int days = 2,
                 const std::string &authority = "trusted")
    {
        folder.Run(
            "openssl req -newkey ed25519 -nodes -subj /CN=server -addext subjectAltName=DNS:" + host +
            " -keyout server.pem -out server.csr && openssl x509 -req -in server.csr -copy_extensions copy"
            " -days " +
            std::to_string(days) + " -CA " + authority + ".pem -CAkey " + authority + ".key >>server.pem");
        return Relay({"tls", folder / "server.pem", std::to_string(server.Port())});
    }

    // Replaces a program with a script that runs in the test's folder.
    void StandIn(const std::string &program, const std::string &script)
    {
        const std::string text = "#!/bin/sh\ncd '" + folder / "" + "'\n" + script + '\n';
        folder.Write(program, XMem(text.begin(), text.end()));
        folder.Run("chmod +x " + program);
    }

private:
    EnvironmentChange trust_{"SSL_CERT_FILE", (folder / "trusted.pem").c_str()};
    EnvironmentChange path_{"PATH", (folder / ":" + getenv("PATH")).c_str()};
};
