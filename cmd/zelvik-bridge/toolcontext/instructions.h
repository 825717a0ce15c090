// The instructions that tell a model how to use Zelvik's tools. They go in front of a turn's own instructions.
#pragma once

#include <string_view>

namespace zelvik::toolcontext {

// For the site builder when the feature is "site", otherwise for the design system.
std::string_view localBuilderInstruction(std::string_view feature);

// How to look things up in the wiki, for the tool profiles "general" and "document", with or without the prefix
// "chat:". Empty for every other profile.
std::string_view localRuntimeToolInstruction(std::string_view toolProfile);

} // namespace zelvik::toolcontext
