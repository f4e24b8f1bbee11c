#pragma once

#include <optional>
#include <string>
#include <string_view>

// The files that browsers fetch from /static/. They are built into the program.
namespace tarnwel::ui::look {

struct Asset {
    std::string_view ContentType;
    std::string_view Content;
};
std::optional<Asset> FindAsset(std::string_view name);  // "app.css"

// "/static/app.css?v=0123456789". The number changes when any of the files does, so browsers may
// cache them.
std::string AssetAddress(std::string_view name);

}  // namespace tarnwel::ui::look
