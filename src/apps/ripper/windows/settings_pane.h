#pragma once

#include "apps/ripper/state/session.h"

#include <QWidget>

class EncoderPageHost;
class Label;
class PatternComboBox;
class QComboBox;
class QXEncoderPicker;
class ZKTDSPListPane;

// The settings for the next rip: encoder, output folder, naming and effects.
class SettingsPane : public QWidget
{
    Q_OBJECT

public:
    explicit SettingsPane(RipperSession &session);

    void commitFolder();   // stores a folder that the user has typed
    bool validate();       // returns false if the encoder's page has reported invalid values

protected:
    void enterEvent(QEnterEvent *event) override;

private:
    QLayout *makeEncoderSection();
    QLayout *makeOutputSection();
    void chooseOutputFolder();
    void editNaming();
    void showEncoder();
    void refresh();

    RipperSession &session_;
    ProfileSettings &settings_;
    Label *nextRip_;
    QXEncoderPicker *encoders_;
    EncoderPageHost *encoderPage_;
    QComboBox *folder_;
    PatternComboBox *naming_;
    QWidget *chooseFolder_, *editNaming_;
    ZKTDSPListPane *effects_;
    bool isFolderEdited_ = false;
};
