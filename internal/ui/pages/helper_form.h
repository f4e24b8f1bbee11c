#pragma once

#include <map>
#include <string>
#include <vector>

#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {

// The helper's settings as a form, on the settings page and in the wizard. Its fields are named as
// the options are. Those that the command line gave are shown, but neither read nor saved. Others
// are only saved when the person has changed them: the home app may have asked for more accessories
// while the page was open.
class HelperForm {
public:
    explicit HelperForm(const Frame& frame);  // with the settings of the next start

    // Takes what was posted, and says whether all of it is sound.
    bool Read(const http::Form& posted);
    Result<std::vector<std::string>> Save() const;  // as SaveValues

    Markup Fields() const;  // for within a <form>

private:
    void read(const Setting& setting, const http::Form& posted);
    Markup draw(const Setting& setting) const;

    const ui::Config& config;
    const Values saved;
    Values values;
    std::vector<std::string> changed;             // options
    std::map<std::string, std::string> problems;  // by option
    std::map<std::string, std::string> mistyped;  // what came in place of a number
};

}  // namespace tarnwel::ui::pages
