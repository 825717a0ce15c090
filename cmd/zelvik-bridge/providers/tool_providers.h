// The providers of the four coding tools. Creating one only describes it; the tool is looked for and started when the
// provider is first asked.
#pragma once

#include "providers/managed_provider.h"
#include "providers/tool_services.h"

namespace zelvik::providers {

std::shared_ptr<managedProviderAdapter> newManagedClaudeProvider(ToolServices&);
std::shared_ptr<managedProviderAdapter> newManagedCodexProvider(ToolServices&);
std::shared_ptr<managedProviderAdapter> newManagedCursorProvider(ToolServices&);
std::shared_ptr<managedProviderAdapter> newManagedOpenCodeProvider(ToolServices&);

} // namespace zelvik::providers
