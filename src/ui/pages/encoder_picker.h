#pragma once

#include "engine/queries/encoder_descriptor.h"
#include "ui/toolkit/command_combo_box.h"

// A drop-down list of encoders with their logos: first the Multi Encoder, then the ordinary encoders, then
// the special ones.
class QXEncoderPicker : public CommandComboBox
{
    Q_OBJECT

public:
    explicit QXEncoderPicker(QWidget *parent = nullptr);   // contains all that are not hidden

    // Special encoders are omitted unless they support sources with all of these extensions.
    void setEncoders(QXEncoderDesc::List encoders, const XStrList &inputExtensions = {});
    void allowOnly(const XStrList &names);
    void suppress(const XStrList &names);
    void setProminent();   // with a large, bold font, for the main control of a window
    void showPopup() override;

    const QXEncoderDesc *encoder() const;   // null when the list is empty
    // Doesn't emit encoderChosen(). Returns false and keeps the current encoder if the new one is not in the
    // list.
    bool setEncoder(std::wstring_view name);

Q_SIGNALS:
    void encoderChosen(const QXEncoderDesc *encoder);   // when the user selects another encoder

private:
    const QXEncoderDesc *chosen_ = nullptr;
};
