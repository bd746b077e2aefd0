#include "ui/models/window_state.h"

#include "core/application.h"
#include "ui/models/text.h"

#include <QSettings>

// Returns null when there is no support folder, as in tests of single controls. Then nothing is stored.
static std::unique_ptr<QSettings> openState()
{
    if (GetAppFolder().IsEmpty())
        return nullptr;
    return std::make_unique<QSettings>(toQ(GetAppFolderPath(L"Windows.ini")), QSettings::IniFormat);
}

QVariant loadWindowState(const QString &key, const QVariant &otherwise)
{
    const auto state = openState();
    return state ? state->value(key, otherwise) : otherwise;
}

void saveWindowState(const QString &key, const QVariant &value)
{
    if (const auto state = openState())
        value.isValid() ? state->setValue(key, value) : state->remove(key);
}
