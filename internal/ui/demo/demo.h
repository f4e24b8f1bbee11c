#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/clock.h"
#include "internal/cards/form.h"
#include "internal/cards/integration.h"
#include "internal/ui/demo/rewrite.h"

// The web page with a made-up home, as files that any web server can serve. The real server draws
// every page, in memory; then each page is rewritten to work without it.
namespace tarnwel::ui::demo {

using Files = std::map<std::string, std::string>;  // contents by relative path

struct Options {
    std::string Version;
    std::string Base;  // the path under which it will be served, without a slash at its end
    std::vector<cards::Integration> Integrations;
    std::vector<cards::ConfigFile> Files;
    demo::Files FileContents;  // of the bridge's folder
    WallTime Now;              // in whole seconds
    demo::Maker Maker;
};

// The same options give the same files.
Result<Files> Export(const Options& options);

}  // namespace tarnwel::ui::demo
