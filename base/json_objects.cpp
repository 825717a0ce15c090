/*
 * Finds where each object ends by counting brackets outside texts, and buffers bytes only when an
 * object spans several calls; scan() then resumes from the state kept in the members.
 */
#include "base/json_objects.h"

namespace zelvik::json {

Result<> ObjectSplitter::add(std::string_view bytes, std::function<Result<>(std::string_view)> const& onObject)
{
    while (true) {
        if (depth_ == 0) {
            // On white space alone the search gives npos, which min() turns into the full size.
            bytes.remove_prefix(std::min(bytes.find_first_not_of(" \t\r\n"), bytes.size()));
            if (bytes.empty())
                return {};
            if (bytes.front() != '{')
                return fail(Error("expected a JSON object", Cause::Syntax));
        }
        std::string_view const part = bytes.substr(0, scan(bytes));
        // Checked before appending, so partial_ never outgrows limit_.
        if (partial_.size() + part.size() > limit_)
            return fail(Error("the JSON object is too large", Cause::Syntax));
        bytes.remove_prefix(part.size());
        if (depth_ > 0) {
            partial_ += part;
            return {};
        }
        // The view points into bytes or partial_, which is cleared next, so onObject must copy
        // what it keeps.
        TRY(onObject(partial_.empty() ? part : partial_ += part));
        partial_.clear();
    }
}

std::size_t ObjectSplitter::scan(std::string_view bytes)
{
    for (std::size_t at = 0; at < bytes.size(); ++at) {
        char const c = bytes[at];
        if (escaped_)
            escaped_ = false;
        else if (inText_)
            c == '\\' ? escaped_ = true : inText_ = c != '"';
        else if (c == '"')
            inText_ = true;
        else if (c == '{' || c == '[')
            ++depth_;
        else if ((c == '}' || c == ']') && --depth_ == 0)
            return at + 1;
    }
    return bytes.size();
}

} // namespace zelvik::json
