#pragma once

#include "engine/queries/media_file_info.h"
#include "ui/toolkit/sheets.h"

class Label;
class PatternEdit;
class QCheckBox;
class QLineEdit;

// What the caller knows of the outputs that a pattern will name.
struct ZKTDynamicNamingDialogV2_Context {
    bool allowSameFolder = true;   // the sources have a path, which a CD track has not
    XStr encoder = {};
    XStr encoderSettings = {};
    XStr dspEffectsString = {};
    // The source for the example: its information, or else a file to read that from.
    std::optional<QXMediaFileInfo> exampleInfo = {};
    XFileName exampleURL = {};
    XStr singleFolderNaming =
        {};   // the pattern of the location picker's "Single Folder"; empty: the usual one
};

// Edits a naming pattern, and on request the folder below which it applies. Show it with runSheet, and read
// the results in the callback.
class ZKTDynamicNamingDialogV2 : public Sheet
{
    Q_OBJECT

public:
    explicit ZKTDynamicNamingDialogV2(ZKTDynamicNamingDialogV2_Context context = {},
                                      bool folderPicker = false);

    void setCurPattern(const XStr &pattern);
    XStr curPattern() const;
    void setBaseLocation(const XStr &folder);
    XStr baseLocation() const;   // absolute: what was typed without a root lies in the home folder

private:
    QWidget *makeFolderGroup();
    QWidget *makePatternGroup();
    QWidget *makeExampleGroup();
    void loadExampleSource();
    void offerExampleSource();
    void refreshExample();
    void suitBaseToPattern();

    ZKTDynamicNamingDialogV2_Context context_;
    QLineEdit *baseLocation_ = nullptr;
    bool isBaseImplied_ = false;   // it was the root for the sake of [origpath], and was not chosen since
    PatternEdit *pattern_ = nullptr;
    Label *example_ = nullptr;
    QCheckBox *useSource_ = nullptr, *compilation_ = nullptr, *multiDisc_ = nullptr;
};
