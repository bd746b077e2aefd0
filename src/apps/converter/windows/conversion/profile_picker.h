#pragma once

#include "conversion/config.h"
#include "ui/pages/encoder_picker.h"

// Lists the encoders. If the configuration allows profiles, the commands to create and delete one and the
// user's profiles follow.
class ProfilePicker : public QXEncoderPicker
{
    Q_OBJECT

public:
    static constexpr const wchar_t *CreateTitle = L"[Create New Profile]";
    static constexpr const wchar_t *DeleteTitle = L"[Delete Selected Profile]";

    ProfilePicker(const ZKTConfig &config, XStrList inputExtensions);
    void refresh();   // updates the list, and selects the active profile

Q_SIGNALS:
    void profileChosen(const XStr &name);
    void createRequested();
    void deleteRequested();

private:
    void onActivated(int item);

    const ZKTConfig &config_;
    const XStrList inputExtensions_;
};
