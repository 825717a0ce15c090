#include "window/shell_page.h"

#include "common/access_list.h"
#include "common/app_configuration.h"

#include <QDesktopServices>
#include <QMessageBox>
#include <QTextDocument>
#include <QTimer>
#include <QWebEngineNewWindowRequest>
#include <QWebEngineSettings>

namespace zelvik {

using namespace std::chrono_literals;

ShellPage::ShellPage(QWebEngineProfile& profile, QWidget& parent)
    : QWebEnginePage(&profile, &parent)
    , parent_(parent)
{
    settings()->setAttribute(QWebEngineSettings::NavigateOnDropEnabled, false); // the page handles dropped files

    // The shell supports neither extra windows nor downloads.
    for (auto const action : { ViewSource, SavePage, OpenLinkInNewTab, OpenLinkInNewWindow, DownloadLinkToDisk,
             DownloadImageToDisk, DownloadMediaToDisk })
        this->action(action)->setVisible(false);

    connect(this, &QWebEnginePage::newWindowRequested, [](QWebEngineNewWindowRequest& request) {
        QUrl const url = request.requestedUrl();
        if (may_open_externally(url.toString(QUrl::FullyEncoded).toStdString()))
            QDesktopServices::openUrl(url);
    });
    connect(this, &QWebEnginePage::featurePermissionRequested, [this](QUrl const& origin, Feature feature) {
        auto const page = origin.toString(QUrl::FullyEncoded).toStdString();
        bool const granted
            = feature == Notifications && check_access({ MAIN_WINDOW.label, page }, "plugin:notification|notify");
        setFeaturePermission(origin, feature, granted ? PermissionGrantedByUser : PermissionDeniedByUser);
    });
    connect(this, &QWebEnginePage::renderProcessTerminated, [this](RenderProcessTerminationStatus status) {
        if (status != NormalTerminationStatus)
            QTimer::singleShot(500ms, this, [this] { triggerAction(Reload); });
    });
}

// The text may come from a document, and a message box would interpret it as markup.

void ShellPage::javaScriptAlert(QUrl const&, QString const& text)
{
    QMessageBox::information(&parent_, PRODUCT_NAME.data(), Qt::convertFromPlainText(text));
}

bool ShellPage::javaScriptConfirm(QUrl const&, QString const& text)
{
    return QMessageBox::question(
               &parent_, PRODUCT_NAME.data(), Qt::convertFromPlainText(text), QMessageBox::Ok | QMessageBox::Cancel)
        == QMessageBox::Ok;
}

} // namespace zelvik
