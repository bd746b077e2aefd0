/*
 * Puts a task's questions to the encoder named in its options, and builds the tags and paths of
 * that encoder's outputs. Each query loads the encoder by Name and passes Settings as Text1. If it
 * can't be loaded, the answer is false, 0 or no additional files.
 */
#include "tasks/chosen_encoder.h"

#include "core/files/paths.h"
#include "engine/module_lookup.h"

ChosenEncoder::ChosenEncoder(const XListElementValue &options)
    : Name(options.Value(L"encoder")), Settings(ShowQuotes(options.Value(L"enc_settings"), L"{cqt}"))
{
}

int64_t ChosenEncoder::EstimateFileSize(const STQxAudioInfo &info, int64_t lengthMs) const
{
    clQxEncoder encoder;
    STQxAudioInfo source = info;
    STModuleValue value;
    value.Text1 = Settings;
    value.InValue = lengthMs;
    value.Data = &source;
    return LoadEncoder(Name, encoder, {}) && encoder.Get(Property::GetEstimatedFileSize, value)
               ? value.OutValue
               : 0;
}

bool ChosenEncoder::NeedsHighQuality() const
{
    clQxEncoder encoder;
    return LoadEncoder(Name, encoder, {}) && encoder.Has(Property::NeedHQAudio, Settings);
}

bool ChosenEncoder::GetEncodedChannels(STModuleValue &value) const
{
    clQxEncoder encoder;
    value.Text1 = Settings;
    return LoadEncoder(Name, encoder, {}) && encoder.Get(Property::EncodedChannels, value);
}

NTag ChosenEncoder::MakeTags(const STQxEncoderFluid &conversion) const
{
    NTag tags;
    tags.FromRaw(conversion.TagData);
    return MakeTags(std::move(tags));
}

NTag ChosenEncoder::MakeTags(NTag tags) const
{
    const XStr old = tags.TakeValue(L"Encoder Settings");
    // Only a tag that was there is set again, and nothing is added if this encoder has no
    // settings.
    if (!old.IsEmpty() && !Settings.IsEmpty())
        tags.Add(L"Encoder Settings", Settings);
    return tags;
}

XStr ChosenEncoder::MakePath(const XStr &destination, const XStr &suffix) const
{
    return RemoveFileExtension(destination) + suffix + GetEncoderExtension(Name);
}

void ChosenEncoder::AddPlannedFiles(const XStr &path, STPlannedOutputs &planned) const
{
    // The encoder gets a plan of its own, so that it derives its additional files from path and
    // not from the destination of the whole task.
    STPlannedOutputs own;
    own.Conversion.Source = planned.Conversion.Source;
    own.Conversion.FinalDestination = path;
    STModuleValue value;
    value.Text1 = Settings;
    value.Data = &own;
    if (clQxEncoder encoder; LoadEncoder(Name, encoder, {}))
        encoder.Get(Property::PlannedOutputs, value);
    // The file itself is planned even if the encoder can't be loaded.
    planned.Files.Add(path);
    planned.Files.Append(own.Files);
}

bool ChosenEncoderTask::Get(std::wstring_view name, STModuleValue &value)
{
    // Text1 holds the options of the task on entry. GetEncodedChannels overwrites it with the
    // encoder's settings, so the options are read first.
    if (name == Property::EncodedChannels)
        return ChosenEncoder(XListElementValue(value.Text1)).GetEncodedChannels(value);
    return encoderFlags_.Find(name) || clEncoder::Get(name, value);
}
