// A web page as one of the shell's windows shows it: what it may ask of the person and the computer.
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
