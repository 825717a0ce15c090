// How files are labelled for the web view. There are two ways, for the two places that pages come from.
#pragma once

#include <string_view>

namespace zelvik {

// Files on disk: by the extension of their name, without regard to case.
std::string_view media_type_of_file(std::string_view name);

// Assets built into the program: by their content where it shows its kind, else by the name that was asked for, which
// need not be the name of the asset that answers.
std::string_view media_type_of_asset(std::string_view asked_name, std::string_view content);

} // namespace zelvik
