/*
 * Settles whether DSD leaves the decoder as DoP, from the properties received and the user's
 * setting, and words the warning for other rates.
 */
#include "engine/bases/dsd_over_pcm.h"

#include "engine/bases/module_option.h"
#include "engine/properties.h"

void DoPChoice::Set(std::wstring_view property)
{
    if (property == L"ForceDOP" || property == Property::ForceNoneDOP)
        forced_ = property == L"ForceDOP";
    else if (property == Property::Checksumming)
        isChecksumming_ = true;
}

bool DoPChoice::IsChosen(const wchar_t *settingsPath, bool ignoreSettings) const
{
    // Comes before checksumming, so ForceNoneDOP prevents DoP even then.
    if (forced_)
        return *forced_;
    if (isChecksumming_)
        return true;
    return !ignoreSettings && ChosenOption(settingsPath) == 1;
}

XStr DoPChoice::GetRateWarning(uint32_t sampleRate) const
{
    // 2822400 / 44100 = 64 passes, 22579200 gives 512 and the warning.
    const uint32_t multiple = sampleRate / 44100;
    if (isChecksumming_ || multiple == 64 || multiple == 128 || multiple == 256)
        return {};
    return XStr::Printf(L"DSD%u not supported for DoP embed, expected DSD64, DSD128 or DSD256", multiple);
}
