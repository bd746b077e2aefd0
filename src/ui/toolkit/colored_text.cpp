/*
 * Splits text at the colour marker. What follows a marker starts with an 11-character code, which
 * colorOfCode() turns into a tone of the theme or a plain RGB colour.
 */
#include "ui/toolkit/colored_text.h"

#include "ui/models/text.h"
#include "ui/toolkit/theme.h"

// Replaces the engine's dark red, blue and green with the theme's, which are readable in dark mode too.
static QColor colorOfCode(QStringView code, const QPalette &palette)
{
    constexpr std::pair<const char16_t *, Tone> tones[] = {
        {u"120-000-000", Tone::Bad}, {u"000-000-120", Tone::Link}, {u"000-120-000", Tone::Good}};
    for (const auto &[knownCode, tone] : tones)
        if (code == QStringView(knownCode))
            return toneColor(tone, palette);
    // "300" is limited to 255, and what is not a number gives 0.
    const auto component = [&](int at) { return std::clamp(code.mid(at, 3).toInt(), 0, 255); };
    return code == u"000-000-000" ? QColor() : QColor(component(0), component(4), component(8));
}

QList<ColoredRun> importColorsW(std::wstring_view text, const QPalette &palette)
{
    constexpr int codeLength = 11;
    QList<ColoredRun> runs;
    bool hasCode = false;
    // "a_RGB_-RGB-000-000-120b" gives the parts "a", which has no code, and "000-000-120b", which
    // becomes "b" in the link tone.
    for (const QString &part : toQ(text).split("_RGB_-RGB-")) {
        const ColoredRun run =
            hasCode ? ColoredRun{part.mid(codeLength), colorOfCode(part.left(codeLength), palette)}
                    : ColoredRun{part, {}};
        if (!run.text.isEmpty())
            runs << run;
        hasCode = true;
    }
    return runs;
}
