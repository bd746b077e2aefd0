#pragma once

#include "engine/queries/media_file_info.h"
#include "ui/toolkit/sheets.h"

class Label;
class PatternEdit;
class QCheckBox;
class QLineEdit;

// What the caller knows about the outputs whose names follow the pattern.
struct ZKTDynamicNamingDialogV2_Context {
    bool allowSameFolder = true;   // outputs may be written beside their source
    XStr encoder = {};
    XStr encoderSettings = {};
    XStr encoderExtension = {};   // with the dot; empty for that of the encoder
    XStr dspEffectsString = {};
    // The source for the example: its information, or a file from which that is read.
    std::optional<QXMediaFileInfo> exampleInfo = {};
    XFileName exampleURL = {};
    XStr singleFolderNaming = {};   // for "Single Folder" in the location picker; empty: the default
};

// Edits a naming pattern and, with folderPicker, the base folder of the outputs. Show it with runSheet, and
// read the results in the callback.
class ZKTDynamicNamingDialogV2 : public Sheet
{
    Q_OBJECT

public:
    explicit ZKTDynamicNamingDialogV2(ZKTDynamicNamingDialogV2_Context context = {},
                                      bool folderPicker = false);

    void setCurPattern(const XStr &pattern);
    XStr curPattern() const;
    void setBaseLocation(const XStr &folder);
    XStr baseLocation() const;   // absolute, or empty
    // Returns whether the user has picked a folder, which may have the same path on another disk.
    bool isBasePicked() const { return isBasePicked_; }

private:
    QWidget *makeFolderGroup();
    QWidget *makePatternGroup();
    QWidget *makeExampleGroup();
    void loadExampleSource();
    void enableExampleSource();
    void refreshExample();
    void refreshHint();
    void updateBaseLocation();

    ZKTDynamicNamingDialogV2_Context context_;
    QLineEdit *baseLocation_ = nullptr;
    bool isBaseImplied_ = false;   // it is "/" because of [origpath], and the user has not chosen it
    bool isBasePicked_ = false;
    PatternEdit *pattern_ = nullptr;
    Label *hint_ = nullptr, *example_ = nullptr;
    QCheckBox *useSource_ = nullptr, *compilation_ = nullptr, *multiDisc_ = nullptr;
};
