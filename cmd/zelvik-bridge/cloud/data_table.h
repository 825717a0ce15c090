// The tables of documents and spaces in the cloud, which it sends page by page.
#pragma once

#include "base/time_text.h"
#include "cloud/cloud_client.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <optional>
#include <utility>
#include <vector>

namespace zelvik::cloud {

inline constexpr std::size_t dataTablePageSize = 100;

template <class Row>
struct DataTablePage {
    std::vector<Row> rows;
    std::int64_t total = 0;     // of all pages
    std::optional<Time> sentAt; // by the cloud's clock

    static constexpr auto fields
        = json::fields(json::field("rows", &DataTablePage::rows), json::field("total", &DataTablePage::total));
};

struct PageRequest {
    int number = 1; // from 1
    std::size_t size = dataTablePageSize;

    // How many rows there are up to the end of this page.
    std::size_t end() const { return static_cast<std::size_t>(number) * size; }
};

// The most recently updated rows come first.
template <class Row>
Result<DataTablePage<Row>> fetchDataTablePage(
    Context const& context, CloudAccount const& account, std::string_view path, PageRequest page)
{
    auto request = account.request(
        "GET", fmt::format("{}?page={}&pageSize={}&sortBy=updated_at&sortOrder=desc", path, page.number, page.size));
    request.maxSilence = std::chrono::seconds(30); // with its pictures, a page can take minutes
    request.bodyLimit = 1 << 30;
    std::optional<Time> sentAt;
    request.onHeaders = [&](http::ClientResponse const& response) {
        if (auto const date = parseHttpDate(std::string(response.headers.get("Date"))))
            sentAt = *date;
    };
    auto const body = sendToCloud(context, request);
    if (!body && body.error().is(Cause::HttpStatus) && body.error().code() == 401)
        return fail("unauthorised - access token may be expired; sign in again in the web app");
    auto decoded = json::decode<DataTablePage<Row>>(TRY(body));
    if (decoded)
        decoded->sentAt = sentAt;
    return decoded;
}

// Whether the table ends with this page of the usual size.
template <class Row>
bool isLastPage(PageRequest request, DataTablePage<Row> const& page)
{
    return page.rows.size() < request.size || std::cmp_greater_equal(request.end(), page.total);
}

// Fetches a whole table.
template <class Row>
Result<std::vector<Row>> pullTable(Context const& context, CloudAccount const& account, std::string_view path)
{
    std::vector<Row> all;
    for (PageRequest request;; ++request.number) {
        auto page = TRY(fetchDataTablePage<Row>(context, account, path, request));
        std::ranges::move(page.rows, std::back_inserter(all));
        if (isLastPage(request, page))
            return all;
    }
}

} // namespace zelvik::cloud
