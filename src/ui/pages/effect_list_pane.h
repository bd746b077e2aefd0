#pragma once

#include "engine/effect_chain.h"
#include "ui/pages/page_context.h"

#include <QWidget>

#include <functional>
#include <memory>

class EntryList;
class QLabel;
class QMenu;
class XTempFolder;
struct QXDSPDesc;
struct QXEncoderDesc;

// The list "DSP Effects", in which the user edits the chain of effects.
class ZKTDSPListPane : public QWidget
{
    Q_OBJECT

public:
    explicit ZKTDSPListPane(PageContext context = {}, QWidget *parent = nullptr);
    ~ZKTDSPListPane() override;
    // Creates a list for a side pane: it is only as high as its rows, instead of using all the available
    // height.
    static ZKTDSPListPane *newLite(PageContext context, QWidget *parent = nullptr);

    const DSPChain &dspEffects() const { return chain_; }
    void setDspEffects(DSPChain chain);   // doesn't emit changed()
    XStr dspEffectsString() const { return WriteDSPChain(dspEffects()); }
    void setDspEffectsString(const XStr &text) { setDspEffects(ParseDSPChain(text)); }
    // With the Multi Encoder, and with encoders that run no effects, the list only shows a message that says
    // so.
    void onHostEncoder(const QXEncoderDesc *encoder);

    void addEffect(const QXDSPDesc &effect);   // and opens its settings
    void loadChain(const XStr &path);
    void saveChain(const XStr &path);

Q_SIGNALS:
    void changed();   // by the user

private:
    void showChain();
    void changeChain(DSPChain chain);
    void configure(int row, bool isNew);
    void edit(int row, const XStr &options, bool isNew);
    void confirmRemoval(const QList<int> &rows, const QString &question);
    void removeRows(const QList<int> &rows);
    void addChainActions(QMenu *menu);
    void addPresetActions(QMenu *menu, int row);
    void insertFiles(const XStrList &paths, int row);
    void confirmImport(const DSPChain &effects, std::function<void()> accepted);
    XStrList writeDragFiles(const QList<int> &rows);

    PageContext context_;
    DSPChain chain_;
    EntryList *list_;
    QLabel *unused_;   // names the effects that the encoder doesn't use
    std::unique_ptr<XTempFolder> dragFolder_;
};
