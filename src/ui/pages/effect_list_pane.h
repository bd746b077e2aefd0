#pragma once

#include "engine/effect_chain.h"
#include "ui/pages/page_context.h"

#include <QWidget>

class EffectChainModel;
class EntryList;
class QAction;
class QMenu;
struct QXDSPDesc;
struct QXEncoderDesc;

// The editable chain of effects, with its heading "DSP Effects", its buttons and its card.
class ZKTDSPListPane : public QWidget
{
    Q_OBJECT

public:
    explicit ZKTDSPListPane(PageContext context = {}, QWidget *parent = nullptr);
    // For a side pane: as high as its rows, where the other takes the height that it is given.
    static ZKTDSPListPane *newLite(PageContext context, QWidget *parent = nullptr);

    const DSPChain &dspEffects() const;
    void setDspEffects(DSPChain chain);   // no signal
    XStr dspEffectsString() const { return WriteDSPChain(dspEffects()); }
    void setDspEffectsString(const XStr &text) { setDspEffects(ParseDSPChain(text)); }
    // With the Multi Encoder the list shows only where its effects are set.
    void onHostEncoder(const QXEncoderDesc *encoder);

    void addEffect(const QXDSPDesc &effect);   // and opens its settings
    void loadChain(const XStr &path);
    void saveChain(const XStr &path);

Q_SIGNALS:
    void changed();   // by the user

private:
    void fillAddMenu(QMenu &menu);
    void addMoreActions(QMenu &menu);
    void configure(int row, bool isNew);
    void removeRows(const QList<int> &rows);
    void clear();
    void importEffects(DSPChain effects, std::function<void(DSPChain)> take);

    PageContext context_;
    EffectChainModel *model_;
    EntryList *list_;
};
