#include "window/app_scheme.h"

#include "lib/application.h"
#include "window/ui_thread.h"

#include <QBuffer>
#include <QPointer>
#include <QThreadPool>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlScheme>

namespace zelvik {

void register_app_scheme()
{
    QWebEngineUrlScheme scheme(APP_SCHEME.data());
    scheme.setSyntax(QWebEngineUrlScheme::Syntax::Host);
    scheme.setFlags(QWebEngineUrlScheme::SecureScheme | QWebEngineUrlScheme::CorsEnabled
        | QWebEngineUrlScheme::ServiceWorkersAllowed);
    QWebEngineUrlScheme::registerScheme(scheme);
}

// The engine accepts no status and no header except the media type, so errors are reported by failing the job.
static void reply(QWebEngineUrlRequestJob& job, AppResponse const& response)
{
    if (response.status != 200)
        return job.fail(
            response.status == 404 ? QWebEngineUrlRequestJob::UrlNotFound : QWebEngineUrlRequestJob::RequestFailed);
    auto* const body = new QBuffer;
    body->setData(response.body.data(), qsizetype(response.body.size()));
    body->open(QIODevice::ReadOnly);
    QObject::connect(&job, &QObject::destroyed, body, &QObject::deleteLater); // the engine reads it until then
    auto const media_type = response.header("Content-Type");
    job.reply(QByteArray(media_type.data(), qsizetype(media_type.size())), body);
}

void AppSchemeHandler::requestStarted(QWebEngineUrlRequestJob* job)
{
    auto const path = job->requestUrl().path(QUrl::FullyEncoded).toStdString();
    // Don't capture `this`: on exit the handler is destroyed with its profile while requests may still be running.
    QThreadPool::globalInstance()->start([&application = application_, &thread = thread_, job = QPointer(job), path] {
        auto response = std::make_shared<AppResponse>(application.handle_app_protocol(path));
        thread.post([job, response] {
            if (job) // the page may be gone
                reply(*job, *response);
        });
    });
}

} // namespace zelvik
