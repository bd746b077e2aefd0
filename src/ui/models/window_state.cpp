#include "ui/models/window_state.h"

#include "core/application.h"
#include "ui/models/text.h"

#include <QSettings>

// Returns null when there is no support folder, as in tests of single controls. Then nothing is stored.
static std::unique_ptr<QSettings> openStateFile()
{
    if (GetAppFolder().IsEmpty())
        return nullptr;
    return std::make_unique<QSettings>(toQ(GetAppFolderPath(L"Windows.ini")), QSettings::IniFormat);
}

QVariant loadWindowState(const QString &key, const QVariant &defaultValue)
{
    const auto state = openStateFile();
    return state ? state->value(key, defaultValue) : defaultValue;
}

void saveWindowState(const QString &key, const QVariant &value)
{
    if (const auto state = openStateFile())
        value.isValid() ? state->setValue(key, value) : state->remove(key);
}
