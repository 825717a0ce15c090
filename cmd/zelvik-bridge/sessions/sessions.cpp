#include "sessions/sessions.h"

#include "services/airuntime/legacy_generation.h"
#include "sessions/doctor_route.h"
#include "sessions/office_records.h"

namespace zelvik::sessions {

Sessions::Sessions(ConfigStore const& config, runtime::Runtime& runtime, builder::BuilderEvents& builderEvents,
    Context const& untilStop, Log& log, Log& diagnostics, CatalogueRefresh refreshCatalogues)
    : config_(config)
    , log_(log)
    , running_(untilStop)
    , turns_ { runtime, builderEvents, diagnostics, running_.context() }
    , routes_(config, turns_, std::move(refreshCatalogues))
    , recovery_(turns_, config, log)
{
}

void Sessions::registerRoutes(api::RouteTable& routes)
{
    if (airuntime::LegacyGenerationEnabled())
        return;
    routes_.registerRoutes(routes);
    routes.add(doctorRoute(config_, turns_.runtime.registry, turns_.runtime.clock));
}

void Sessions::classifyUnfinishedTurns()
{
    auto const count = turns_.runtime.ledger.RecoverRunningTurns();
    if (!count)
        log_("warning: local AI runtime recovery failed: {}", count.error().text());
    else if (*count > 0)
        log_("classified {} unfinished AI runtime turn(s) for safe recovery", *count);
}

bool Sessions::keepOfficeRecord(
    std::string_view conversationId, airuntimeprotocol::AttachmentRef const& file, std::string_view record) const
{
    auto const kept = sessions::keepOfficeRecord(config_, turns_.runtime, conversationId, file, record);
    if (!kept)
        turns_.diagnostics("runtime_office_record result=failed error={}", loggable(kept.error()));
    return kept.has_value();
}

void Sessions::stop()
{
    running_.cancel();
    for (auto const& name : recovery_.join(std::chrono::seconds(1)))
        log_("warning: {} did not end in time", name);
}

} // namespace zelvik::sessions
