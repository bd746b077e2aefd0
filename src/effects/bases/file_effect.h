#pragma once

#include "effects/bases/rendered_audio.h"
#include "engine/bases/effect.h"

// The base class of effects that need the whole audio at once. They change the rendered file in place: it is
// a temporary file of the worker, and is discarded if an effect fails.
class FileEffect : public clDSP
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::HasClipped ? hasClipped_ : clDSP::Get(name, value);
    }
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool PassNonLive(const XStr &renderedFile, STQxAudioInfo &info, const XStr &options,
                     const XStr &quitEvent) final;

protected:
    bool IsLive(const XListElementValue &) const final { return false; }
    virtual bool Process(RenderedAudio &audio, const XListElementValue &options) = 0;

private:
    ProgressCallback showProgress_;
    bool hasClipped_ = false;
};
