/*
 * Gathers the errors met while decoding and passes them on as damage in one batch, which leaves
 * the object empty and ready for further use.
 */
#include "engine/bases/decoding_notices.h"

XStr AdviseToContinue(std::wstring_view codec)
{
    return L" To convert what it still holds, choose \"Continue Decoding\" for " + XStr(codec) +
           L" under Advanced Settings > Codecs.";
}

void DecodingNotices::Add(const XStr &text)
{
    // Repetitions count too: three equal errors give the number 3 above a single line of text.
    ++count_;
    if (!texts_.Find(text))
        texts_.Add(text);
}

void DecodingNotices::Report(const STNStdReport &report, std::wstring_view kind)
{
    if (count_)
        StdReportDamage(XStr::FromInt64(count_) + L" " + kind + L" whilst decoding:", report);
    for (const XStr &text : texts_)
        StdReportDamage(L"   " + text, report);
    *this = {};
}

void DecodingNotices::ReportWithoutNumber(const STNStdReport &report)
{
    for (const XStr &text : texts_)
        StdReportDamage(text, report);
    *this = {};
}
