/*
 * Collects what the lists of installed codecs show. Both functions try out each codec by loading
 * it and leave out those that fail, then ask the loaded object for its texts. This can be slow, so
 * callers should keep it off the main thread.
 */
#include "ui/panels/codec_list.h"

#include "core/application.h"
#include "engine/listed_types.h"

std::vector<InstalledCodec> listInstalledEncoders()
{
    XStrList names = ListEncoderNames();
    names.Sort(true);
    std::vector<InstalledCodec> codecs;
    for (const XStr &name : names) {
        clQxEncoder encoder;
        if (!LoadEncoder(name, encoder, {}))
            continue;
        // An encoder without a version of its own shows that of the application.
        const XStr extension = encoder.GetText(Property::Extension), version = GetComponentVersion(name);
        codecs.push_back({name, name, version.IsEmpty() ? GetAppVersion() : version,
                          IsNoFileExtension(extension) ? XStr() : extension});
    }
    return codecs;
}

static XStr listExtensions(clQxDecoder &decoder)
{
    XStrList extensions;
    for (const ListedType &type : ListTypes(decoder))
        extensions.Add(type.Extension);
    extensions.Sort(true);
    return extensions.Join(L", ");
}

std::vector<InstalledCodec> listInstalledDecoders()
{
    std::vector<InstalledCodec> codecs;
    for (const XStr &name : ListDecoderNames()) {
        clQxDecoder decoder;
        // The order matters: Unlisted is asked only of a decoder that has been loaded and created.
        if (!decoder.LoadByName(name) || !decoder.Create({}) || decoder.Has(Property::Unlisted))
            continue;
        if (const XStr description = decoder.GetText(Property::DecoderDescription); !description.IsEmpty())
            codecs.push_back({name, description, GetAppVersion(), listExtensions(decoder)});
    }
    return codecs;
}
