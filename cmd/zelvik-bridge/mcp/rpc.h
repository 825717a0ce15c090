// The MCP server's JSON-RPC 2.0 messages.
#pragma once

#include "base/json.h"

#include <optional>
#include <string>

namespace zelvik::mcp {

struct rpcRequest {
    std::string jsonrpc;
    json::Raw id; // empty for a notification; null is a valid id
    std::string method;
    json::Raw params;

    static constexpr auto fields
        = json::fields(json::field("jsonrpc", &rpcRequest::jsonrpc), json::optional("id", &rpcRequest::id),
            json::field("method", &rpcRequest::method), json::optional("params", &rpcRequest::params));
};

struct rpcError {
    std::int64_t code = 0;
    std::string message;
    std::optional<json::Value> data;

    static constexpr auto fields = json::fields(json::field("code", &rpcError::code),
        json::field("message", &rpcError::message), json::optional("data", &rpcError::data));
};

struct rpcResponse {
    std::string jsonrpc = "2.0";
    json::Raw id;
    std::optional<json::Value> result;
    std::optional<rpcError> error;

    static constexpr auto fields
        = json::fields(json::field("jsonrpc", &rpcResponse::jsonrpc), json::optional("id", &rpcResponse::id),
            json::optional("result", &rpcResponse::result), json::optional("error", &rpcResponse::error));
};

namespace rpc {
constexpr int parseError = -32700;
constexpr int invalidRequest = -32600;
constexpr int methodNotFound = -32601;
constexpr int invalidParams = -32602;
}

inline rpcResponse rpcResult(json::Raw id, json::Value result)
{
    return { .id = std::move(id), .result = std::move(result) };
}

inline rpcResponse rpcFailure(json::Raw id, int code, std::string message, std::optional<json::Value> data = {})
{
    return { .id = std::move(id), .error = rpcError { code, std::move(message), std::move(data) } };
}

} // namespace zelvik::mcp
