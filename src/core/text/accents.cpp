#include "core/text/accents.h"

#include <algorithm>
#include <cwctype>
#include <unordered_map>

#include <locale.h>

namespace
{

// Each accent, or other mark that Unicode combines with letters, is followed by pairs: a letter without it,
// and the same letter with it.
constexpr std::pair<wchar_t, std::wstring_view> LettersByAccent[] = {
    {L'\u0300', L"AÀEÈIÌOÒUÙaàeèiìoòuùÜǛüǜNǸnǹЕЀИЍеѐиѝĒḔēḕŌṐōṑWẀwẁÂẦâầĂẰăằÊỀêềÔỒôồƠỜơờƯỪưừYỲyỳἀἂἁἃἈἊἉἋἐἒἑἓἘἚἙ"
                L"ἛἠἢἡἣἨἪἩἫἰἲἱἳἸἺἹἻὀὂὁὃὈὊὉὋὐὒὑὓὙὛὠὢὡὣὨὪὩὫαὰεὲηὴιὶοὸυὺωὼΑᾺΕῈΗῊ᾿῍ϊῒΙῚ῾῝ϋῢΥῪ\u00A8῭ΟῸΩῺ"},
    {L'\u0301', L"AÁEÉIÍOÓUÚYÝaáeéiíoóuúyýCĆcćLĹlĺNŃnńRŔrŕSŚsśZŹzźÜǗüǘGǴgǵÅǺåǻÆǼæǽØǾøǿ\u00A8΅ΑΆΕΈΗΉΙΊΟΌΥΎΩΏϊΐ"
                L"αάεέηήιίϋΰοόυύωώϒϓГЃКЌгѓкќÇḈçḉĒḖēḗÏḮïḯKḰkḱMḾmḿÕṌõṍŌṒōṓPṔpṕŨṸũṹWẂwẃÂẤâấĂẮăắÊẾêếÔỐôốƠỚơớƯỨưứἀ"
                L"ἄἁἅἈἌἉἍἐἔἑἕἘἜἙἝἠἤἡἥἨἬἩἭἰἴἱἵἸἼἹἽὀὄὁὅὈὌὉὍὐὔὑὕὙὝὠὤὡὥὨὬὩὭ᾿῎῾῞"},
    {L'\u0302', L"AÂEÊIÎOÔUÛaâeêiîoôuûCĈcĉGĜgĝHĤhĥJĴjĵSŜsŝWŴwŵYŶyŷZẐzẑẠẬạậẸỆẹệỌỘọộ"},
    {L'\u0303', L"AÃNÑOÕaãnñoõIĨiĩUŨuũVṼvṽÂẪâẫĂẴăẵEẼeẽÊỄêễÔỖôỗƠỠơỡƯỮưữYỸyỹ"},
    {L'\u0304', L"AĀaāEĒeēIĪiīOŌoōUŪuūÜǕüǖÄǞäǟȦǠȧǡÆǢæǣǪǬǫǭÖȪöȫÕȬõȭȮȰȯȱYȲyȳИӢиӣУӮуӯGḠgḡḶḸḷḹṚṜṛṝαᾱΑᾹιῑΙῙυῡΥῩ"},
    {L'\u0306', L"AĂaăEĔeĕGĞgğIĬiĭOŎoŏUŬuŭУЎИЙийуўЖӁжӂАӐаӑЕӖеӗȨḜȩḝẠẶạặαᾰΑᾸιῐΙῘυῠΥῨ"},
    {L'\u0307',
     L"CĊcċEĖeėGĠgġIİZŻzżAȦaȧOȮoȯBḂbḃDḊdḋFḞfḟHḢhḣMṀmṁNṄnṅPṖpṗRṘrṙSṠsṡŚṤśṥŠṦšṧṢṨṣṩTṪtṫWẆwẇXẊxẋYẎyẏſẛ"},
    {L'\u0308', L"AÄEËIÏOÖUÜaäeëiïoöuüyÿYŸΙΪΥΫιϊυϋϒϔЕЁІЇеёіїАӒаӓӘӚәӛЖӜжӝЗӞзӟИӤиӥОӦоӧӨӪөӫЭӬэӭУӰуӱЧӴчӵЫӸыӹHḦhḧÕ"
                L"ṎõṏŪṺūṻWẄwẅXẌxẍtẗ"},
    {L'\u0309', L"AẢaảÂẨâẩĂẲăẳEẺeẻÊỂêểIỈiỉOỎoỏÔỔôổƠỞơởUỦuủƯỬưửYỶyỷ"},
    {L'\u030A', L"AÅaåUŮuůwẘyẙ"},
    {L'\u030B', L"OŐoőUŰuűУӲуӳ"},
    {L'\u030C', L"CČcčDĎdďEĚeěLĽlľNŇnňRŘrřSŠsšTŤtťZŽzžAǍaǎIǏiǐOǑoǒUǓuǔÜǙüǚGǦgǧKǨkǩƷǮʒǯjǰHȞhȟ"},
    {L'\u030F', L"AȀaȁEȄeȅIȈiȉOȌoȍRȐrȑUȔuȕѴѶѵѷ"},
    {L'\u0311', L"AȂaȃEȆeȇIȊiȋOȎoȏRȒrȓUȖuȗ"},
    {L'\u0313', L"αἀΑἈεἐΕἘηἠΗἨιἰΙἸοὀΟὈυὐωὠΩὨρῤ"},
    {L'\u0314', L"αἁΑἉεἑΕἙηἡΗἩιἱΙἹοὁΟὉυὑΥὙωὡΩὩρῥΡῬ"},
    {L'\u031B', L"OƠoơUƯuư"},
    {L'\u0323', L"BḄbḅDḌdḍHḤhḥKḲkḳLḶlḷMṂmṃNṆnṇRṚrṛSṢsṣTṬtṭVṾvṿWẈwẉZẒzẓAẠaạEẸeẹIỊiịOỌoọƠỢơợUỤuụƯỰưựYỴyỵ"},
    {L'\u0324', L"UṲuṳ"},
    {L'\u0325', L"AḀaḁ"},
    {L'\u0326', L"SȘsșTȚtț"},
    {L'\u0327', L"CÇcçGĢgģKĶkķLĻlļNŅnņRŖrŗSŞsşTŢtţEȨeȩDḐdḑHḨhḩ"},
    {L'\u0328', L"AĄaąEĘeęIĮiįUŲuųOǪoǫ"},
    {L'\u032D', L"DḒdḓEḘeḙLḼlḽNṊnṋTṰtṱUṶuṷ"},
    {L'\u032E', L"HḪhḫ"},
    {L'\u0330', L"EḚeḛIḬiḭUṴuṵ"},
    {L'\u0331', L"BḆbḇDḎdḏKḴkḵLḺlḻNṈnṉRṞrṟTṮtṯZẔzẕhẖ"},
    {L'\u0342', L"ἀἆἁἇἈἎἉἏἠἦἡἧἨἮἩἯἰἶἱἷἸἾἹἿὐὖὑὗὙὟὠὦὡὧὨὮὩὯαᾶ\u00A8῁ηῆ᾿῏ιῖϊῗ῾῟υῦϋῧωῶ"},
    {L'\u0345', L"ἀᾀἁᾁἂᾂἃᾃἄᾄἅᾅἆᾆἇᾇἈᾈἉᾉἊᾊἋᾋἌᾌἍᾍἎᾎἏᾏἠᾐἡᾑἢᾒἣᾓἤᾔἥᾕἦᾖἧᾗἨᾘἩᾙἪᾚἫᾛἬᾜἭᾝἮᾞἯᾟὠᾠὡᾡὢᾢὣᾣὤᾤὥᾥὦᾦὧᾧὨᾨὩᾩὪᾪὫᾫὬᾬὭ"
                L"ᾭὮᾮὯᾯὰᾲαᾳάᾴᾶᾷΑᾼὴῂηῃήῄῆῇΗῌὼῲωῳώῴῶῷΩῼ"},
    {L'\u0653', L"\u0627\u0622"},
    {L'\u0654', L"\u0627\u0623\u0648\u0624\u064A\u0626\u06D5\u06C0\u06C1\u06C2\u06D2\u06D3"},
    {L'\u0655', L"\u0627\u0625"},
    {L'\u093C', L"\u0928\u0929\u0930\u0931\u0933\u0934"},
    {L'\u09BE', L"\u09C7\u09CB"},
    {L'\u09D7', L"\u09C7\u09CC"},
    {L'\u0B3E', L"\u0B47\u0B4B"},
    {L'\u0B56', L"\u0B47\u0B48"},
    {L'\u0B57', L"\u0B47\u0B4C"},
    {L'\u0BBE', L"\u0BC6\u0BCA\u0BC7\u0BCB"},
    {L'\u0BD7', L"\u0B92\u0B94\u0BC6\u0BCC"},
    {L'\u0C56', L"\u0C46\u0C48"},
    {L'\u0CC2', L"\u0CC6\u0CCA"},
    {L'\u0CD5', L"\u0CBF\u0CC0\u0CC6\u0CC7\u0CCA\u0CCB"},
    {L'\u0CD6', L"\u0CC6\u0CC8"},
    {L'\u0D3E', L"\u0D46\u0D4A\u0D47\u0D4B"},
    {L'\u0D57', L"\u0D46\u0D4C"},
    {L'\u0DCA', L"\u0DD9\u0DDA\u0DDC\u0DDD"},
    {L'\u0DCF', L"\u0DD9\u0DDC"},
    {L'\u0DDF', L"\u0DD9\u0DDE"},
    {L'\u102E', L"\u1025\u1026"},
    {L'\u1B35', L"\u1B05\u1B06\u1B07\u1B08\u1B09\u1B0A\u1B0B\u1B0C\u1B0D\u1B0E\u1B11\u1B12\u1B3A\u1B3B\u1B3C"
                L"\u1B3D\u1B3E\u1B40\u1B3F\u1B41\u1B42\u1B43"},
    {L'\u3099',
     L"かがきぎくぐけげこごさざしじすずせぜそぞただちぢつづてでとどはばひびふぶへべほぼうゔゝゞカガキギクグケ"
     L"ゲコゴサザシジスズセゼソゾタダチヂツヅテデトドハバヒビフブヘベホボウヴワヷヰヸヱヹヲヺヽヾ"},
    {L'\u309A', L"はぱひぴふぷへぺほぽハパヒピフプヘペホポ"},
};

bool IsAccent(wchar_t c)
{
    static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    static const wctype_t accents = unicode ? wctype_l("combining", unicode) : 0;
    return accents && iswctype_l(static_cast<wint_t>(c), accents, unicode);
}

void AppendSeparated(std::wstring &text, wchar_t c)
{
    static const auto parts = [] {
        std::unordered_map<wchar_t, std::pair<wchar_t, wchar_t>> all;
        for (const auto &[accent, letters] : LettersByAccent)
            for (size_t i = 0; i < letters.size(); i += 2)
                all[letters[i + 1]] = {letters[i], accent};
        return all;
    }();
    constexpr wchar_t firstSyllable = L'\uAC00', lastSyllable = L'\uD7A3';
    if (c >= firstSyllable && c <= lastSyllable) {   // Korean: each has two or three letters
        constexpr int vowels = 21, endings = 28;
        const int syllable = c - firstSyllable, ending = syllable % endings;
        text += static_cast<wchar_t>(L'\u1100' + syllable / endings / vowels);
        text += static_cast<wchar_t>(L'\u1161' + syllable / endings % vowels);
        if (ending)
            text += static_cast<wchar_t>(L'\u11A7' + ending);
    } else if (const auto found = parts.find(c); found != parts.end()) {
        AppendSeparated(text, found->second.first);
        text += found->second.second;
    } else {
        text += c;
    }
}

}   // namespace

XStr SeparateAccents(std::wstring_view text)
{
    std::wstring separated;
    for (const wchar_t c : text)
        AppendSeparated(separated, c);
    for (auto accents = separated.begin(); accents != separated.end();) {
        accents = std::find_if(accents, separated.end(), IsAccent);
        const auto end = std::find_if_not(accents, separated.end(), IsAccent);
        std::sort(accents, end);
        accents = end;
    }
    return separated;
}
