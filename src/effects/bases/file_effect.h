#pragma once

#include "effects/bases/rendered_audio.h"
#include "engine/bases/effect.h"

// The base of the effects that need the whole audio at once. They change the rendered file in place: it is
// the worker's own, and is thrown away when an effect fails.
class FileEffect : public clDSP
{
public:
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool PassNonLive(const XStr &renderedFile, STQxAudioInfo &info, const XStr &options,
                     const XStr &quitEvent) final;

protected:
    bool IsLive(const XListElementValue &) const final { return false; }
    virtual bool Process(RenderedAudio &audio, const XListElementValue &options) = 0;

private:
    ProgressCallback showProgress_;
};
