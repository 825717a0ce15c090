/*
 * Gives the wiki lookup instruction to the tool profiles that answer questions from documents, and
 * an empty text to the others. The profile is trimmed, loses one optional prefix and is then
 * compared exactly.
 */
#include "base/text.h"
#include "toolcontext/instructions.h"

namespace zelvik::toolcontext {

namespace {

// Unlike the builder texts, this one has line breaks, which set its list of tools apart.
constexpr std::string_view knowledgeInstruction
    = "Use the named Zelvik knowledge tools directly. Do not inspect other MCP servers, the browser, application "
      "files, configuration or the shell to answer questions about the user's Zelvik workspace.\n"
      "\n"
      "These tools look things up in the user's wiki. Use them rather than guessing:\n"
      "- zelvik_list_recent for questions about recent, latest or last documents (it sorts by update time).\n"
      "- zelvik_list_documents for exact counts and for questions filtered by creation date, creator or space. Set "
      "created_by_me when the user speaks of documents they created.\n"
      "- When the user names a space or area, always call zelvik_list_spaces first to resolve the name to its id, and "
      "never guess a space id. Then pass that id as space_id to zelvik_search or zelvik_list_recent.\n"
      "- zelvik_search for questions about a topic or keyword, and zelvik_read_doc to read one document in full.\n"
      "Call a tool before saying that something cannot be found. When a search within a space finds nothing, repeat "
      "the same search without space_id before concluding that anything is missing, and keep the two results apart in "
      "your answer: not found in that space is not the same as none exist. The local cache is a recent snapshot that "
      "may lack documents, so prefer saying that you could not find any to saying that there are none.\n"
      "Cite the documents you used as Markdown links in the form [Title](/documents/ID).";

} // namespace

// The result refers to a constant or is empty, so it may outlive the argument.
std::string_view localRuntimeToolInstruction(std::string_view toolProfile)
{
    constexpr std::string_view prefix = "chat:";
    // Trimming comes before the prefix is removed: " chat:document" matches, but "chat: general"
    // leaves " general", which doesn't.
    toolProfile = text::trim(toolProfile);
    // Removed once only, so "chat:chat:general" becomes "chat:general" and gets nothing.
    if (toolProfile.starts_with(prefix))
        toolProfile.remove_prefix(prefix.size());
    return text::isOneOf(toolProfile, { "general", "document" }) ? knowledgeInstruction : std::string_view();
}

} // namespace zelvik::toolcontext
