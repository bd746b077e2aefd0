#pragma once

#include "apps/ripper/state/session.h"

#include <QWidget>

class EncoderPageHost;
class PatternComboBox;
class QComboBox;
class QXEncoderPicker;
class ZKTDSPListPane;

// The settings of the next rip: encoder, output folder, naming and effects.
class SettingsPane : public QWidget
{
    Q_OBJECT

public:
    explicit SettingsPane(RipperSession &session);

    void commitFolder();   // one that is being typed
    bool validate();       // false when the encoder's page refuses its values, and has said why

private:
    QLayout *makeEncoderSection();
    QLayout *makeOutputSection();
    void chooseOutputFolder();
    void editNaming();
    void showEncoder();
    void refresh();

    RipperSession &session_;
    ProfileSettings &settings_;
    QXEncoderPicker *encoders_;
    EncoderPageHost *encoderPage_;
    QComboBox *folder_;
    PatternComboBox *naming_;
    QWidget *chooseFolder_, *editNaming_;
    ZKTDSPListPane *effects_;
    bool isFolderEdited_ = false;
};
