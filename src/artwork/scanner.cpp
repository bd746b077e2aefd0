#include "artwork/scanner.h"

#include "core/process/helper_program.h"
#include "core/text/text_lines.h"
#include "core/text/text_tools.h"
#include "images/image.h"

#include <algorithm>
#include <stdexcept>

static constexpr uint32_t MaxSearchMs = 60'000;

static bool StartScanImage(HelperProgram &program, const XStrList &options, const XEvent *stop = nullptr)
{
    HelperSetup setup{.CatchOutput = true, .Environment = {{"LC_ALL", "C.UTF-8"}}};
    if (stop) {
        setup.QuitDescriptor = stop->Descriptor();
        setup.StopTimeMs = 5'000;   // some scanners hang after an interrupted scan
    }
    XStrList arguments{L"scanimage"};
    arguments.Append(options);
    return program.Start(arguments, setup);
}

static XStrList TakeOutputLines(HelperProgram &program)
{
    std::string text(AsText(program.TakeOutput()));
    return TakePipeLines(text, true);
}

std::vector<Scanner> FindScanners()
{
    HelperProgram program;
    if (!StartScanImage(program, {L"--formatted-device-list=%d\t%v %m%n"}) || !program.Finish(MaxSearchMs))
        return {};
    std::vector<Scanner> scanners;
    for (const XStr &line : TakeOutputLines(program)) {
        Scanner scanner;
        line.SplitAt(L"\t", scanner.Device, scanner.Name);
        if (!scanner.Device.IsEmpty())
            scanners.push_back(std::move(scanner));
    }
    // Different drivers can find the same scanner.
    const std::vector<Scanner> found = scanners;
    for (Scanner &scanner : scanners)
        if (std::ranges::count(found, scanner.Name, &Scanner::Name) > 1)
            scanner.Name += L" (" + scanner.Device + L")";
    return scanners;
}

// Returns what an option accepts, such as "Gray|Color" or "1..1200dpi (in steps of 1)", from a list of all
// options. The result is empty if the scanner doesn't have the option, or doesn't let it be changed now.
static XStr AcceptedValues(const XStrList &options, std::wstring_view name)
{
    for (const XStr &line : options) {
        XStr option, values;
        Trimmed(line).SplitAt(L" ", option, values);
        const int64_t current = values.ReverseFindChar(L'[');
        if (option == name && current > 1)
            return values.Mid(current) == L"[inactive]" ? XStr() : Trimmed(values.Left(current - 1));
    }
    return {};
}

// Returns the accepted number that is closest to the wanted one, or 0.
static double ClosestNumber(const XStr &accepted, double wanted)
{
    if (const XStrList ends(accepted, L".."); ends.Count() == 2)
        return std::min(std::max(wanted, ParseDouble(ends[0])), ParseDouble(ends[1]));
    double closest = 0;
    for (const XStr &number : XStrList(accepted, L"|"))
        if (const double value = ParseDouble(number);
            value > 0 && (closest == 0 || std::abs(value - wanted) < std::abs(closest - wanted)))
            closest = value;
    return closest;
}

// Chooses the settings for a photo of the whole glass. Their names are common to all scanners; the values are
// not.
static XStrList MakeScanOptions(const XStrList &available)
{
    XStrList options;
    for (const XStr &mode : XStrList(AcceptedValues(available, L"--mode"), L"|"))
        if (options.IsEmpty() && mode.Contains(L"color", true))
            options.Add(L"--mode=" + mode);
    constexpr double dotsPerInch = 300, wholeGlass = 1e6;
    for (const auto &[name, wanted] :
         {std::pair(L"--resolution", dotsPerInch), {L"-x", wholeGlass}, {L"-y", wholeGlass}})
        if (const double value = ClosestNumber(AcceptedValues(available, name), wanted); value > 0) {
            options.Add(name);
            options.Add(XStr::FromDouble(value, 3));
        }
    return options;
}

// Throws the reason that scanimage reported last: "scanimage: sane_start: Document feeder jammed".
[[noreturn]] static void ThrowFailure(const HelperProgram &program)
{
    const XStr text = program.GetFailureText();
    const int64_t reason = program.ExitCode() > 0 ? text.ReverseFindChar(L':') : 0;
    throw std::runtime_error(Trimmed(text.Mid(reason + 1)).ToUTF8());
}

// Waits for the end of the program. Returns false if it was stopped.
static bool FinishScan(HelperProgram &program)
{
    if (!program.Finish() && !program.WasStopped())
        ThrowFailure(program);
    return !program.WasStopped();
}

XMem ScanPicture(const XStr &device, const XEvent &stop, const std::function<void(int percent)> &onProgress)
{
    const XStr deviceOption = L"--device-name=" + device;
    HelperProgram query;
    StartScanImage(query, {deviceOption.c_str(), L"--all-options"}, &stop);
    if (!FinishScan(query))
        return {};
    XStrList options = MakeScanOptions(TakeOutputLines(query));
    for (const XStr &option : {deviceOption, XStr(L"--format=pnm"), XStr(L"--progress")})
        options.Add(option);

    HelperProgram scan;
    StartScanImage(scan, options, &stop);
    XMem picture, block(1 << 16);
    while (const size_t count = scan.Read(block.data(), block.size())) {
        picture.insert(picture.end(), block.begin(), block.begin() + static_cast<ptrdiff_t>(count));
        if (picture.size() > XRaster::MaxBytes)
            throw std::runtime_error("The picture is too large.");
        for (XStr line : scan.TakeErrorLines())
            if (line.ReplacePrefix(L"Progress: ", L""))
                onProgress(static_cast<int>(ParseDouble(line)));
    }
    return FinishScan(scan) ? picture : XMem();
}
