#pragma once

class QWidget;

// Darkens the window while a modal sheet blocks it. It does so only under Wayland, where Qt may draw neither
// border nor shadow, and a sheet would not stand out from its window.
void dimWhileBlocked(QWidget *window);
