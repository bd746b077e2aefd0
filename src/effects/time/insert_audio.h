#pragma once

#include "effects/bases/file_effect.h"

class clQxDecoder;

// "Insert Audio": inserts the audio of "insertfile" before the stream ("insertpos" 0) or after it (1).
class clDSP_InsertAudio : public FileEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::MovesAudio ? movesAudio_ : FileEffect::Get(name, value);
    }

protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;

private:
    bool OpenInsert(const XStr &path, clQxDecoder &decoder, XWaveFormat &format) const;

    bool movesAudio_ = false;
};
