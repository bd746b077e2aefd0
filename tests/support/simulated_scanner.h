#pragma once

#include "support/environment.h"
#include "support/scratch_folder.h"

// While this exists, the simulated scanner "test:0" of the SANE project is the only one. The settings are
// lines of its file test.conf.
class SimulatedScanner
{
public:
    explicit SimulatedScanner(const std::string &settings = {})
    {
        folder_.Run("echo test > dll.conf");
        Configure(settings);
    }

    void Configure(const std::string &settings) const
    {
        folder_.Run("printf 'number_of_devices 1\ntest-picture \"Grid\"\n" + settings + "\n' > test.conf");
    }

private:
    const ScratchFolder folder_;
    const EnvironmentChange configuration_{"SANE_CONFIG_DIR", (folder_ / "").c_str()};
};
