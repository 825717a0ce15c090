#include "services/airuntime/doctor.h"

#include "testing/error_text.h"

#include <gtest/gtest.h>

namespace zelvik::airuntime {
namespace {

using testing::errorText;

AIRuntimeDoctorReport reportOf(std::vector<std::string> const& statuses)
{
    auto const now = systemClock().now();
    std::vector<AIRuntimeDoctorCheck> checks;
    for (auto const& status : statuses)
        checks.push_back({ "k" + std::to_string(checks.size()), "bridge", status, "code", "Summary.", now });
    return FinalizeDoctorReport("deep", checks, true, now);
}

TEST(DoctorRequest, KeepsOnlyAllowedValues)
{
    auto const request = NormalizeDoctorRequest(
        { .Mode = " DEEP ", .Feature = "x", .Provider = "claude", .Adapter = "Claude", .FailureCode = "a b" });
    EXPECT_EQ(request.Mode, "deep");
    EXPECT_EQ(request.Feature, "general");
    EXPECT_EQ(request.Provider, "");
    EXPECT_EQ(request.Adapter, "claude");
    EXPECT_EQ(request.FailureCode, "incident.reported");
}

TEST(DoctorReport, TakesTheStatusOfItsWorstCheck)
{
    EXPECT_EQ(reportOf({ "pass", "skipped" }).Status, "ready");
    EXPECT_EQ(reportOf({ "warn", "pass" }).Status, "attention");
    EXPECT_EQ(reportOf({ "warn", "fail" }).Status, "blocked");
    EXPECT_EQ(reportOf({ "fail", "warn" }).Status, "blocked");
}

TEST(DoctorReport, RefusesAnUnsafeOrMalformedCheck)
{
    // Changes to the second check, and what follows its name in the error.
    std::pair<char const*, std::string> const cases[] = {
        { R"({"SafeSummary":"See https://host"})", " is invalid" },
        { R"({"SafeSummary":"Two\nlines"})", " is invalid" },
        { R"({"SafeSummary":"In C:\\Users\\me"})", " is invalid" },
        { R"({"SafeCode":"a b"})", " is invalid" },
        { R"({"Evidence":[{"Key":"path"}]})", R"(: evidence key "path" is not allowlisted)" },
        { R"({"Evidence":[{"Key":"provider.configured","Kind":"boolean","Value":"yes"}]})",
            ": boolean evidence is invalid" },
        { R"({"Evidence":[{"Key":"check.duration_ms","Kind":"duration_ms","Value":"5ms"}]})",
            ": numeric evidence is invalid" },
        { R"({"Evidence":[{"Key":"check.duration_ms","Kind":"integer","Value":"+5"}]})", "" },
        { R"({"Evidence":[{"Key":"runner.version","Kind":"version","Value":"1 2"}]})", ": coded evidence is invalid" },
        { R"({"Evidence":[{"Key":"failure.code","Kind":"timestamp","Value":"today"}]})",
            ": timestamp evidence is invalid" },
        { R"({"Evidence":[{"Key":"failure.code","Kind":"text"}]})", ": evidence kind is invalid" },
        { R"({"Repair":{"Key":"r","Kind":"guidance","SafeLabel":"token=1"}})", ": repair descriptor is invalid" },
        { R"({"Repair":{"Key":"r","Kind":"safe_local","SafeLabel":"Fix"}})",
            ": safe local repair must be reversible and session-safe" },
        { R"({"Repair":{"Key":"r","Kind":"explicit_external","SafeLabel":"Fix"}})",
            ": external repair requires confirmation" },
    };
    for (auto const& [changes, error] : cases) {
        auto report = reportOf({ "pass", "pass" });
        json::Reader reader(changes);
        json::read(reader, report.Checks[1]);
        EXPECT_EQ(errorText(ValidateAIRuntimeDoctorReport(report)),
            error.empty() ? "" : R"(AI runtime Doctor check "k1")" + error);
    }
}

TEST(DoctorReport, RefusesRepeatedKeysAndABadHeader)
{
    auto report = reportOf({ "pass", "pass" });
    report.Checks[1].Key = "k0";
    EXPECT_EQ(errorText(ValidateAIRuntimeDoctorReport(report)), R"(AI runtime Doctor check "k0" is invalid)");
    report.NextAction = "Open /home/me";
    EXPECT_EQ(errorText(ValidateAIRuntimeDoctorReport(report)), "AI runtime Doctor report summary is unsafe");
    report.Mode = "Deep";
    EXPECT_EQ(errorText(ValidateAIRuntimeDoctorReport(report)), "AI runtime Doctor report mode or status is invalid");
}

} // namespace
} // namespace zelvik::airuntime
