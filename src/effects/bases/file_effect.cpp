#include "effects/bases/file_effect.h"

#include "core/exceptions.h"
#include "engine/trace.h"

#include <utility>

bool FileEffect::Set(std::wstring_view name, STModuleValue &value)
{
    if (name != Property::Progress || !value.Data)
        return clDSP::Set(name, value);
    showProgress_ = *static_cast<ProgressCallback *>(value.Data);
    return true;
}

bool FileEffect::PassNonLive(const XStr &renderedFile, STQxAudioInfo &info, const XStr &options,
                             const XStr &quitEvent)
try {
    const EntryTrace trace(report_, "PassNonLive");
    XEvent quit;
    if (!quitEvent.IsEmpty())
        quit.Open(quitEvent);
    RenderedAudio audio(renderedFile, info, quit, std::exchange(showProgress_, {}));
    if (!Process(audio, XListElementValue(options)))
        return false;
    audio.Close();
    hasClipped_ = audio.HasClipped();
    audio.Format().CopyToExtensible(info.WFXEx);
    return true;
} catch (const KL::user_abort &) {
    return false;
}
