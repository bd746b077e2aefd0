#pragma once

#include <Qt>

// Roles beyond Qt's own, by which models describe a cell to the toolkit's item delegate. The delegate derives
// colours and fonts from them, so that models don't depend on the theme.
enum ItemRole {
    ToneRole = Qt::UserRole + 900,   // an int: the Tone of the text
    IconToneRole,                    // an int; without it the icon has the tone of the text
    IconNameRole,                    // the name of an icon
    BoldRole,                        // true: totals and group headings
    PlaceholderRole,                 // true: italic, in the secondary colour, such as "<different>"
    MonospacedRole,                  // true: checksums
    DetailRole,                      // secondary text after the main text
    ElideStartRole,                  // true: a long text loses its start, such as a folder
    MultiLineRole,                   // true: edited in several lines; Shift+Return starts a new one
    ChoicesRole,                     // a QStringList: edited in a drop-down list; EditRole is the index
    SuggestionsRole,                 // a QStringList: the editor completes from these
};

enum class Tone { Normal, Secondary, Disabled, Link, Good, Warning, Bad };
