// The shell's build-time configuration: identity, main window and URL schemes.
#pragma once

#include "platform/files.h"

#include <string_view>

namespace zelvik {

inline constexpr std::string_view PRODUCT_NAME = "Zelvik";
extern std::string_view const SHELL_VERSION; // "1.0.80"
inline constexpr std::string_view APP_IDENTIFIER = "com.quorra.zelvik";

inline constexpr std::string_view APP_SCHEME = "zelvik-app";   // serves the pages
inline constexpr std::string_view DEEP_LINK_SCHEME = "zelvik"; // registered with the system

// Anybody on this computer can serve pages there, so only a development build shows and trusts them.
inline constexpr std::string_view DEVELOPMENT_SERVER = "http://localhost:3001";
extern bool const SHOWS_DEVELOPMENT_PAGES;

inline constexpr std::string_view BRIDGE_PROGRAM = "zelvik-bridge"; // next to the shell's executable

struct WindowSettings {
    std::string_view label;
    std::string_view url;
    std::string_view title;
    int width, height;
    int minimum_width, minimum_height;
    std::string_view background; // shown while the page loads
    bool always_on_top = false;
    bool closes_on_escape = false;
    bool begins_with_typing = false; // its page focuses a text field as soon as it has loaded
};

inline constexpr WindowSettings MAIN_WINDOW {
    .label = "main",
    .url = "zelvik-app://localhost/",
    .title = "Zelvik",
    .width = 1280,
    .height = 800,
    .minimum_width = 720,
    .minimum_height = 480,
    .background = "#0f172a",
};
inline constexpr std::string_view QUICK_CAPTURE_LABEL = "quick-capture";

// The folder for data that can be recreated: downloaded pages, web storage, coding tools.
Result<Path> app_local_data_dir();

// The part of it where the web engine keeps the pages' databases.
Result<Path> web_storage_dir();

} // namespace zelvik
