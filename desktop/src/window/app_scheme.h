// Lets the web engine load the shell's own pages, by their scheme "zelvik-app".
#pragma once

#include <QWebEngineUrlSchemeHandler>

namespace zelvik {

class Application;
class WindowThread;

void register_app_scheme(); // before the first QApplication

class AppSchemeHandler final : public QWebEngineUrlSchemeHandler {
public:
    AppSchemeHandler(Application& application, WindowThread& thread, QObject* parent)
        : QWebEngineUrlSchemeHandler(parent)
        , application_(application)
        , thread_(thread)
    {
    }

    void requestStarted(QWebEngineUrlRequestJob*) override;

private:
    Application& application_;
    WindowThread& thread_;
};

} // namespace zelvik
