// Which attached images a site's designer should look at, as opposed to those that go onto the page.
#pragma once

#include "lib/airuntimeprotocol/execution_request.h"

namespace zelvik::toolcontext {

// The cloud's numbers of the attached images, when the turn works on a site and its input asks for a design after
// them. Without repeats.
std::vector<std::uint64_t> managedVisualReferenceFileIDs(airuntimeprotocol::ExecutionRequest const&);

// Whether the input asks for a design that follows an image.
bool siteDesignReferenceInput(std::string_view input);

} // namespace zelvik::toolcontext
