#pragma once

#include "conversion/config.h"
#include "ui/pages/encoder_picker.h"

// The encoders, followed by the user's profiles and the commands that create and delete one where the
// configuration allows them.
class ProfilePicker : public QXEncoderPicker
{
    Q_OBJECT

public:
    static constexpr const wchar_t *CreateTitle = L"[Create New Profile]";
    static constexpr const wchar_t *DeleteTitle = L"[Delete Selected Profile]";

    ProfilePicker(const ZKTConfig &config, XStrList inputExtensions);
    void refresh();   // lists the profiles anew, and shows the active one

Q_SIGNALS:
    void profileChosen(const XStr &name);
    void createRequested();
    void deleteRequested();

private:
    void onActivated(int item);

    const ZKTConfig &config_;
    const XStrList inputExtensions_;
};
