#pragma once

#include "engine/queries/encoder_descriptor.h"

#include <QComboBox>

// A list of encoders with their logos: the Multi Encoder, the ordinary ones, the special ones.
class QXEncoderPicker : public QComboBox
{
    Q_OBJECT

public:
    explicit QXEncoderPicker(QWidget *parent = nullptr);   // offers all that are not hidden

    // Special encoders are left out unless they take sources with all of these extensions.
    void setEncoders(QXEncoderDesc::List encoders, const XStrList &inputExtensions = {});
    void allowOnly(const XStrList &names);
    void suppress(const XStrList &names);
    void setProminent();   // large and bold, as the subject of a window
    void showPopup() override;

    const QXEncoderDesc *encoder() const;   // null when the list is empty
    // No signal. False, and the choice stays, when that encoder is not offered.
    bool setEncoder(std::wstring_view name);

Q_SIGNALS:
    void encoderChosen(const QXEncoderDesc *encoder);   // by the user, and another one than before

private:
    const QXEncoderDesc *chosen_ = nullptr;
};
