// A web page with the shell's policy for permissions, new windows, dialogs and renderer crashes.
#pragma once

#include <QWebEnginePage>

namespace zelvik {

class ShellPage final : public QWebEnginePage {
    Q_OBJECT

public:
    ShellPage(QWebEngineProfile&, QWidget& parent);

protected:
    void javaScriptAlert(QUrl const&, QString const& text) override;
    bool javaScriptConfirm(QUrl const&, QString const& text) override;

private:
    QWidget& parent_;
};

} // namespace zelvik
