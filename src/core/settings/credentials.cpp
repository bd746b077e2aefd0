#include "core/settings/credentials.h"

#include "core/process/helper_program.h"
#include "core/text/text_tools.h"

// This gives the user enough time to unlock the keyring.
constexpr uint32_t TimeLimitMs = 120000;

static XStrList SecretToolArguments(std::initializer_list<XStr> command, std::wstring_view name)
{
    XStrList arguments;
    arguments.Add(L"secret-tool");
    for (const XStr &word : command)
        arguments.Add(word);
    for (const XStr &word : {XStr(L"application"), XStr(L"vellumsong"), XStr(L"name"), XStr(name)})
        arguments.Add(word);
    return arguments;
}

XStr ReadCredential(std::wstring_view name)
{
    HelperProgram tool;
    if (!tool.Start(SecretToolArguments({L"lookup"}, name), {.CatchOutput = true}) ||
        !tool.Finish(TimeLimitMs))
        return {};
    const XMem secret = tool.TakeOutput();
    return XStr::FromUTF8(AsText(secret));
}

bool WriteCredential(std::wstring_view name, std::wstring_view secret)
{
    HelperProgram tool;
    if (secret.empty()) {
        // secret-tool also fails if there is no entry to remove.
        return (tool.Start(SecretToolArguments({L"clear"}, name)) && tool.Finish(TimeLimitMs)) ||
               ReadCredential(name).IsEmpty();
    }
    // The secret is passed through standard input, because all users of the computer can read command lines.
    const std::string bytes = XStr(secret).ToUTF8();
    return tool.Start(SecretToolArguments({L"store", XStr(L"--label=Vellumsong: ") + name}, name),
                      {.FeedInput = true}) &&
           tool.Write(bytes.data(), bytes.size()) && tool.Finish(TimeLimitMs);
}
