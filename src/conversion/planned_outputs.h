#pragma once

#include "conversion/file_name_check.h"
#include "engine/module_lookup.h"

#include <functional>

// Asks an encoder and the effects before it which files they will write besides the destinations.
class PlannedOutputs
{
public:
    explicit PlannedOutputs(const ZKTMultiEncEntry &output);

    // The information is asked for only when it matters.
    using GetInfo = std::function<const QXMediaFileInfo *()>;
    void AddTo(ZKTCheckFileNamesEntry &entry, const GetInfo &getInfo);

private:
    template <class Handle>
    static XStrList Ask(Handle &module, const XStr &options, const ZKTCheckFileNamesEntry &entry,
                        const QXMediaFileInfo *info);
    template <class Handle>
    static XStrList Ask(Handle &module, const XStr &options, const ZKTCheckFileNamesEntry &entry,
                        const GetInfo &getInfo);

    clQxEncoder encoder_;
    XStr encoderOptions_;
    std::vector<std::pair<clQxDSP, XStr>> effects_;   // with their options
};
