#include "ui/pages/tables/contained_commands.h"

#include "conversion/output_settings.h"
#include "tasks/chosen_encoder.h"

#include <set>

namespace
{

using Commands = std::set<XStr>;   // profiles are often copies of each other

void add(XStr command, Commands &commands)
{
    command.Trim();
    if (!command.IsEmpty())
        commands.insert(std::move(command));
}

// The program of a command-line encoder is usually built in. Its arguments run a program of their own if one
// of them starts with "|", which some programs read their input from.
void addEncoderCommand(const XListElementValue &options, Commands &commands)
{
    XStr arguments;
    options.GetCLIVal(arguments);
    const XStr program = options.Value(L"cli_encoder");
    if (!program.IsEmpty() || arguments.Contains(L"|"))
        add(program + L" " + arguments, commands);
}

// The text is an option string with effects, with the settings of an encoder, or with those of several
// encoders. Any other text contains no commands. Text that is nested too deeply is returned as it is.
void addCommands(const XStr &text, Commands &commands, int maxDepth = 5)
{
    if (text.IsEmpty())
        return;
    if (maxDepth == 0)
        return add(text, commands);
    const XListElementValue options(text);
    for (const XStr &command : commandsIn(ParseDSPChainFromOptions(options)))
        add(command, commands);
    addEncoderCommand(options, commands);
    add(ShowQuotes(options.Value(L"scripttags"), L"{_QUTE_}"), commands);   // of "[ID Tag Update]"
    addCommands(ChosenEncoder(options).Settings, commands, maxDepth - 1);
    for (const XStr &nested : ZKTMultiEncConfig::nestedOptions(options))
        addCommands(nested, commands, maxDepth - 1);
}

void addCommands(const XJSON::AnyType &settings, Commands &commands)
{
    addCommands(settings.AsString(), commands);
    for (const XJSON::Object::Member &member : settings.AsObject())
        addCommands(member.Value, commands);
    for (const XJSON::AnyType &value : settings.AsArray())
        addCommands(value, commands);
}

}   // namespace

XStrList commandsIn(const DSPChain &chain)
{
    XStrList commands;
    for (const ChainEffect &effect : chain) {
        const XListElementValue options(effect.Options);
        XStr command = ShowQuotes(options.Value(L"scripttags"), L"{_QUTE_}");
        if (effect.Path.Equals(L"Run External", true))
            command = options.Value(L"prog") + L" " + ShowQuotes(options.Value(L"cli"), L"{qtD}");
        command.Trim();
        if (!command.IsEmpty())
            commands.Add(command);
    }
    return commands;
}

XStrList commandsInSettings(const XJSON::AnyType &settings)
{
    Commands commands;
    addCommands(settings, commands);
    XStrList list;
    for (const XStr &command : commands)
        list.Add(command);
    return list;
}
