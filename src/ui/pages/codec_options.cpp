/*
 * Fills a form with the stored module options and, on panelCommit, writes its values back through
 * the same table.
 */
#include "ui/pages/codec_options.h"

#include "ui/pages/tables/stored_settings.h"

ZKTCodecOptions::ZKTCodecOptions(CodecOptionGroups groups, QWidget *parent)
    : Form(moduleOptionsTable(groups), {}, parent)
{
    setValues(readSettings(table()));
}

bool ZKTCodecOptions::panelCommit()
{
    return writeSettings(table(), values());
}
