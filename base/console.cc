#include "base/console.h"

namespace tarnwel {

Result<std::string> Console::ReadLine(const Context& context, std::string_view prompt, Echo echo) {
    TRY(auto line, ask(context, prompt, echo));
    if (line.empty()) return ErrEnd;
    while (line.ends_with('\n') || line.ends_with('\r')) line.pop_back();
    return line;
}

Result<std::string> Console::ReadSecretLine(const Context& context, std::string_view prompt) {
    auto line = ReadLine(context, prompt, Echo::Off);
    if (!line && Is(line.error(), ErrEnd)) return ErrNoPassword;
    return line;
}

Result<std::string> Console::ReadPassword(const Context& context, std::string_view prompt) {
    TRY(auto line, ReadSecretLine(context, prompt));
    if (line.empty()) return ErrNoPassword;
    return line;
}

}  // namespace tarnwel
