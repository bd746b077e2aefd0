#pragma once

#include "core/text/string_list.h"

#include <functional>

class QString;
class QWidget;

// Asks whether to import effects or settings that run programs, since files may come from untrusted sources.
// Imports them without a question if there are no commands.
void askAboutCommands(QWidget *parent, const QString &question, const XStrList &commands,
                      const QString &acceptText, std::function<void()> accepted);
