#include "cloud/sign_in_check.h"

#include "cloud/data_table.h"

namespace zelvik::cloud {

using namespace std::chrono_literals;

namespace {

constexpr char spaces[] = "/document-space/datatable";

// Whether there is a server at the account's address, whatever it says.
bool answers(Context const& context, CloudAccount const& account)
{
    auto request = account.request("GET", spaces);
    request.timeout = 2s;
    request.truncateAtLimit = true;
    return http::send(context, request).has_value();
}

} // namespace

Result<> checkSignIn(Context const& context, CloudAccount const& next, CloudAccount const& current)
{
    if (next.token.empty())
        return {};
    auto const page
        = within("fetch spaces", fetchDataTablePage<json::Value>(context.withTimeout(6s), next, spaces, {}));
    if (page || !(answers(context, next) || answers(context, current)))
        return {};
    return fail(page.error());
}

} // namespace zelvik::cloud
