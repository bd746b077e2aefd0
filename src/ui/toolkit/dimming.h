#pragma once

class QWidget;

// Darkens the window while a modal sheet blocks it. Only under Wayland, where Qt may draw neither border nor
// shadow, and a sheet would not stand out from the window behind it.
void dimWhileBlocked(QWidget *window);
