// Connects the web engine to the handler of the "zelvik-app" scheme.
#pragma once

#include <QWebEngineUrlSchemeHandler>

namespace zelvik {

class Application;
class UiThread;

void register_app_scheme(); // before the first QApplication

class AppSchemeHandler final : public QWebEngineUrlSchemeHandler {
public:
    AppSchemeHandler(Application& application, UiThread& thread, QObject* parent)
        : QWebEngineUrlSchemeHandler(parent)
        , application_(application)
        , thread_(thread)
    {
    }

    void requestStarted(QWebEngineUrlRequestJob*) override;

private:
    Application& application_;
    UiThread& thread_;
};

} // namespace zelvik
