// The tables of documents and spaces in the cloud, which it sends page by page.
#pragma once

#include "cloud/cloud_client.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <utility>
#include <vector>

namespace zelvik::cloud {

inline constexpr std::size_t dataTablePageSize = 100;

template <class Row>
struct DataTablePage {
    std::vector<Row> rows;
    std::int64_t total = 0; // of all pages

    static constexpr auto fields
        = json::fields(json::field("rows", &DataTablePage::rows), json::field("total", &DataTablePage::total));
};

// The first page is number 1. The most recently updated rows come first.
template <class Row>
Result<DataTablePage<Row>> fetchDataTablePage(
    Context const& context, CloudAccount const& account, std::string_view path, int page)
{
    auto request = account.request(
        "GET", fmt::format("{}?page={}&pageSize={}&sortBy=updated_at&sortOrder=desc", path, page, dataTablePageSize));
    request.timeout = std::chrono::seconds(30);
    request.bodyLimit = 1 << 30; // documents contain embedded images
    auto const body = sendToCloud(context, request);
    if (!body && body.error().is(Cause::HttpStatus) && body.error().code() == 401)
        return fail("unauthorised - access token may be expired; sign in again in the web app");
    return json::decode<DataTablePage<Row>>(TRY(body));
}

// Fetches pages until the table ends or there are `maxRows` rows.
template <class Row>
Result<std::vector<Row>> pullTable(
    Context const& context, CloudAccount const& account, std::string_view path, std::size_t maxRows)
{
    std::vector<Row> all;
    for (int number = 1; all.size() < maxRows; ++number) {
        auto page = TRY(fetchDataTablePage<Row>(context, account, path, number));
        std::ranges::move(page.rows, std::back_inserter(all));
        if (page.rows.size() < dataTablePageSize || std::cmp_greater_equal(all.size(), page.total))
            break;
    }
    return all;
}

} // namespace zelvik::cloud
