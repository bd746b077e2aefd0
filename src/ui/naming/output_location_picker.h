#pragma once

#include "engine/queries/encoder_descriptor.h"
#include "naming/file_naming.h"
#include "ui/naming/naming_dialog.h"
#include "ui/naming/pattern_controls.h"

// The drop-down list for the output location, with commands, the recent locations and the current one.
class ZKTOutputLocationPickerV2 : public PatternComboBox
{
    Q_OBJECT

public:
    explicit ZKTOutputLocationPickerV2(QWidget *parent = nullptr);

    // The setters don't emit changed(). Set the context again when the encoder's settings change.
    void setNamingDialogContext(ZKTDynamicNamingDialogV2_Context context);
    void setFileNaming(ZKTFileNaming naming);   // converts old forms to the current one
    const ZKTFileNaming &fileNaming() const { return naming_; }
    void setEncoder(const QXEncoderDesc *encoder);   // disabled if it doesn't write into a folder
    bool saveToRecentList();

Q_SIGNALS:
    void changed();   // by the user

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    void updateItems();
    void addCommand(const char *iconName, const QString &title, std::function<void()> command);
    void addNaming(const ZKTFileNaming &naming);
    void chooseDestination(std::function<void(const XStr &folder)> choose);
    void preservePath(const XStr &folder);
    void editDynamicNaming();
    void applyNaming(const ZKTFileNaming &naming);
    ZKTFileNaming singleNaming(const ZKTLocationDescriptor &folder) const;
    XStr currentFolder() const;

    ZKTDynamicNamingDialogV2_Context context_;
    ZKTFileNaming naming_ = ZKTFileNaming::namingSameFolder();
    std::vector<ZKTFileNaming> recent_ = ZKTFileNaming::loadRecentList();
    bool needsFolder_ = true;
    std::vector<std::function<void()>> commands_;   // one for each item
    int currentItem_ = 0;
};
