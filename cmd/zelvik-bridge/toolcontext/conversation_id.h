// Which cloud conversation a chat or a turn belongs to.
#pragma once

#include "lib/airuntimeprotocol/execution_request.h"

namespace zelvik::toolcontext {

// A decimal number above 0. White space around it is ignored.
bool isCloudConversationID(std::string_view);

// The environment entry that names a tool's cloud conversation to the stdio bridges that it starts; none for any other
// id. The launcher adds the secret with which they call the daemon.
std::vector<std::string> conversationEnv(std::string_view conversationID);

// The number after the last colon, as in "site:42"; 0 when there is none.
std::uint64_t trailingRuntimeResourceID(std::string_view);

// The conversation that a site or design turn's builder events are posted to: the artifact request's, else the number
// at the end of the logical conversation id, else that id itself.
std::string managedBuilderConversationID(airuntimeprotocol::ExecutionRequest const&);

} // namespace zelvik::toolcontext
