/*
 * Describes the installed encoders and estimates what they will output. Each encoder is loaded
 * once to copy its properties into a QXEncoderDesc, and these descriptions stay in a static
 * vector. The lists given to callers hold pointers into that vector, so filtering or grouping them
 * copies no descriptions, and an encoder can be recognised by its address. QXEncoderInstance
 * instead keeps an encoder loaded, to ask it for file sizes from which the bit rates follow.
 */
#include "engine/queries/encoder_descriptor.h"

#include "core/files/paths.h"
#include "core/settings/settings.h"
#include "engine/no_file.h"

#include <algorithm>
#include <optional>

namespace
{

// An encoder that can't be loaded gives nothing, and DescribeAll then leaves it out of the list.
std::optional<QXEncoderDesc> Describe(const XStr &name)
{
    clQxEncoder encoder;
    if (!LoadEncoder(name, encoder, {}))
        return std::nullopt;
    QXEncoderDesc about;
    about.name = name;
    about.formatExtension = encoder.GetText(Property::Extension);
    about.outputsFiles = !about.formatExtension.IsEmpty() && !IsNoFileExtension(about.formatExtension);
    about.isSpecialPurpose = name.StartsWith(L"[") && name.EndsWith(L"]");
    about.disableConvertToFolder = encoder.Has(Property::DisableConvertToFolder);
    about.disableSameFolder = encoder.Has(Property::DisableSameFolder);
    about.ignoresEffects = encoder.Has(Property::SendRawUnCompressed);
    return about;
}

std::vector<QXEncoderDesc> DescribeAll()
{
    std::vector<QXEncoderDesc> all;
    for (const XStr &name : ListEncoderNames())
        if (auto about = Describe(name))
            all.push_back(std::move(*about));
    return all;
}

}   // namespace

bool QXEncoderDesc::acceptsInputExtensions(const XStrList &extensions) const
{
    // The extension asked for is lowered but the restriction isn't, so its entries must be written
    // in lower case.
    return restrictInputExtensions.IsEmpty() ||
           std::ranges::all_of(extensions, [this](const XStr &extension) {
               return restrictInputExtensions.Find(extension.Lower());
           });
}

const QXEncoderDesc::List &QXEncoderDesc::listEncoders_includeHidden()
{
    // This vector must be complete before pointers to its elements are taken, since growing it
    // would move them.
    static const std::vector<QXEncoderDesc> all = DescribeAll();
    static const List list = [] {
        List pointers;
        for (const QXEncoderDesc &encoder : all)
            pointers.push_back(&encoder);
        return pointers;
    }();
    return list;
}

QXEncoderDesc::List QXEncoderDesc::listEncoders(const QXEncoderDesc *inUse)
{
    // A copy, so that erasing the hidden encoders leaves the shared list whole.
    List list = listEncoders_includeHidden();
    const XStrList hidden = hiddenEncoderNames();
    std::erase_if(
        list, [&](const QXEncoderDesc *encoder) { return encoder != inUse && hidden.Find(encoder->name); });
    return list;
}

QXEncoderDesc::List QXEncoderDesc::listEncoders_dropSpecial(const QXEncoderDesc *inUse)
{
    List list = listEncoders(inUse);
    std::erase_if(
        list, [=](const QXEncoderDesc *encoder) { return encoder != inUse && encoder->isSpecialPurpose; });
    return list;
}

const QXEncoderDesc *QXEncoderDesc::findEncoder(std::wstring_view name)
{
    const List &list = listEncoders_includeHidden();
    const auto found =
        std::ranges::find_if(list, [&](const QXEncoderDesc *encoder) { return encoder->name == name; });
    return found == list.end() ? nullptr : *found;
}

XStrList QXEncoderDesc::hiddenEncoderNames()
{
    // The colon must match the separator that setHiddenEncoderNames joins with.
    return {XRegistry::GetString(L"HiddenEncoders"), L":"};
}

bool QXEncoderDesc::setHiddenEncoderNames(const XStrList &names)
{
    return XRegistry::SetString(names.Join(L":"), L"HiddenEncoders");
}

std::vector<QXEncoderDesc::List> QXEncoderDesc::groupEncoders(const List &encoders)
{
    std::vector<List> groups(3);
    // The name of the multi encoder stands in brackets too, so it also counts as special. It must
    // therefore be tested first to get its own group.
    for (const QXEncoderDesc *encoder : encoders)
        groups[encoder->isMultiEncoder() ? 0 : encoder->isSpecialPurpose ? 2 : 1].push_back(encoder);
    for (List &group : groups)
        std::ranges::stable_sort(group, [](const QXEncoderDesc *a, const QXEncoderDesc *b) {
            return XStr::Compare(a->name, b->name, 0, true) < 0;
        });
    // This comes last because the indexes above need all three groups. Afterwards a group's
    // position no longer tells its kind.
    std::erase_if(groups, [](const List &group) { return group.empty(); });
    return groups;
}

int64_t QXEncoderInstance::estimateOutputSizeFor(const QXMediaFileInfo &info, const XStr &options)
{
    // The encoder gets a pointer to this copy, so it can't change the caller's info.
    STQxAudioInfo audio = info.AudioInfo;
    STModuleValue value;
    value.InValue = info.lengthMS();
    value.Text1 = options;
    value.Data = &audio;
    // A length of 0 isn't passed to the encoder, and a negative estimate becomes 0, which means
    // unknown.
    return value.InValue && encoder_.Get(Property::GetEstimatedFileSize, value)
               ? std::max<int64_t>(value.OutValue, 0)
               : 0;
}

int64_t QXEncoderInstance::kBitrateFor(const QXMediaFileInfo &info, const XStr &options)
{
    const int64_t length = info.lengthMS();
    // Bits per millisecond equal kilobits per second. Half the length is added to round to the
    // nearest number: 4000000 bytes in 200000 ms give 32100000 / 200000 = 160.
    return length > 0 ? (estimateOutputSizeFor(info, options) * 8 + length / 2) / length : 0;
}

int64_t QXEncoderInstance::kBitrateForArgs(const XStr &options)
{
    // 75 frames are one second of CD audio.
    return kBitrateFor(QXMediaFileInfo::cddaInfoWithLengthFrames(75), options);
}

XStr DescribeEncoderSettings(XStr encoderOptions)
{
    encoderOptions.Trim();
    XStr command;
    // GetCLIVal fills the command before it is tested for being empty. Without a command, the
    // trimmed options are returned.
    return XListElementValue(encoderOptions).GetCLIVal(command) && !command.IsEmpty() ? command
                                                                                      : encoderOptions;
}
