/*
 * Reads the choices that are stored for the options of modules, and lists the possible ones.
 */
#include "engine/bases/module_option.h"

#include "core/files/paths.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"

bool DescribeOption(std::span<const ModuleOption> options, STModuleValue &value)
{
    // The index is checked first, since the second test already reads that option.
    if (value.Index >= options.size() || value.Number >= std::size(options[value.Index].Choices))
        return false;
    const ModuleOption &option = options[value.Index];
    // Choices has 16 entries, and those that an option doesn't fill are null.
    if (!option.Choices[value.Number])
        return false;
    value.Text1 = option.Title;
    value.Text2 = option.SettingsPath;
    value.Text3 = option.Choices[value.Number];
    value.OutValue = option.Initial;
    return true;
}

uint32_t ChosenOption(const wchar_t *settingsPath, uint32_t initial)
{
    // "Tagging\WaveTagDefault" is split into the key "Tagging" and the value name
    // "WaveTagDefault".
    XStr key = GetParentFolderBackslash(settingsPath);
    key.TrimRightChar(L'\\');
    bool isMissing = false;
    const int32_t stored = XRegistry::GetDWORD(GetFileNameBackslash(settingsPath), SettingsHive,
                                               BuildSettingsKeyPath(L"\\" + key).c_str(), &isMissing);
    return isMissing ? initial : static_cast<uint32_t>(stored);
}

XStr FormatConverterOptions(XStr ownResampler)
{
    XStr options =
        ownResampler.IsEmpty() ? XRegistry::GetString(L"GlobalResampler") : std::move(ownResampler);
    // If one of the two parts is empty, Trim removes the leftover space.
    options += L" " + XRegistry::GetString(L"GlobalDither");
    options.Trim();
    return options;
}
