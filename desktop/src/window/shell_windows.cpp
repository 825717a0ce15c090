#include "window/shell_windows.h"

#include "common/app_configuration.h"
#include "window/page_window.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDesktopServices>
#include <QDir>
#include <QFileDialog>
#include <QMessageBox>
#include <QPushButton>
#include <QWebEngineProfile>

namespace zelvik {
namespace {

// Shows a dialog that holds nobody up, and calls the function with it when the person has answered.
template <class Dialog>
void open_dialog(Dialog* dialog, std::function<void(Dialog&)> on_answer)
{
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    QObject::connect(
        dialog, &QDialog::finished, dialog, [dialog, on_answer = std::move(on_answer)] { on_answer(*dialog); });
    dialog->open();
}

QString text(std::string const& utf8)
{
    return QString::fromStdString(utf8);
}

void set_filter(QFileDialog& dialog, std::optional<ShellWindow::FileFilter> const& filter)
{
    if (!filter)
        return;
    QStringList patterns;
    for (auto const& extension : filter->extensions)
        patterns << "*." + text(extension);
    dialog.setNameFilter(QString("%1 (%2)").arg(text(filter->name), patterns.join(' ')));
}

// Empty when the person cancelled.
std::vector<Path> chosen_paths(QFileDialog const& dialog)
{
    std::vector<Path> paths;
    if (dialog.result() == QDialog::Accepted) {
        for (auto const& file : dialog.selectedFiles())
            paths.emplace_back(QFile::encodeName(file).toStdString());
    }
    return paths;
}

} // namespace

// ---- Windows

void ShellWindows::add(std::string label, PageWindow& window)
{
    windows_[std::move(label)] = &window;
}

PageWindow* ShellWindows::find(std::string_view label) const
{
    auto const found = windows_.find(label);
    return found == windows_.end() ? nullptr : found->second.get();
}

void ShellWindows::close()
{
    thread_.close();
    for (auto const& [label, window] : std::exchange(windows_, {}))
        delete window;
}

void ShellWindows::on_window(std::string label, std::function<void(PageWindow&)> act)
{
    thread_.post([this, label = std::move(label), act = std::move(act)] {
        if (auto* const window = find(label))
            act(*window);
    });
}

void ShellWindows::emit(std::string event, json::Value payload)
{
    thread_.post([this, event = text(event), payload = text(json::encode(payload))] {
        for (auto const& [label, window] : windows_) {
            if (window)
                window->channel().emit_event(event, payload);
        }
    });
}

void ShellWindows::bring_forward(std::string label)
{
    on_window(std::move(label), [](PageWindow& window) { window.bring_forward(); });
}

void ShellWindows::reload(std::string label)
{
    on_window(std::move(label), [](PageWindow& window) { window.page().triggerAction(QWebEnginePage::Reload); });
}

// The engine can't be told "no-cache" for our scheme, and would keep a file for as long as its name stays the same.
void ShellWindows::forget_loaded_files()
{
    thread_.post([this] {
        for (auto const& [label, window] : windows_) {
            if (window)
                return window->page().profile()->clearHttpCache(); // all windows share it
        }
    });
}

void ShellWindows::run_script(std::string label, std::string script)
{
    on_window(std::move(label), [script = text(script)](PageWindow& window) { window.page().runJavaScript(script); });
}

void ShellWindows::end(std::optional<int> status)
{
    thread_.post([this, status] {
        wanted_end_ = { status };
        QCoreApplication::exit();
    });
}

// ---- The system

void ShellWindows::notify(std::string title, std::string body)
{
    auto message = QDBusMessage::createMethodCall(
        "org.freedesktop.Notifications", "/org/freedesktop/Notifications", "org.freedesktop.Notifications", "Notify");
    int const until_the_system_removes_it = -1;
    message << PRODUCT_NAME.data() << 0u << APP_IDENTIFIER.data() << text(title) << text(body).toHtmlEscaped()
            << QStringList() << QVariantMap() << until_the_system_removes_it;
    QDBusConnection::sessionBus().send(message);
}

Result<> ShellWindows::open_outside(std::string address_or_path)
{
    auto const opened = thread_.ask<bool>([target = text(address_or_path)](auto answer) {
        answer(QDesktopServices::openUrl(QDir::isAbsolutePath(target) ? QUrl::fromLocalFile(target) : QUrl(target)));
    });
    if (!opened.value_or(false))
        return fail("no program here opens it");
    return {};
}

// ---- Dialogs

QWidget* ShellWindows::dialog_parent() const
{
    return find(MAIN_WINDOW.label);
}

bool ShellWindows::ask(std::string title, std::string question, std::string yes, std::string no)
{
    auto const answered = thread_.ask<bool>([=, this](auto answer) {
        auto* const box = new QMessageBox(
            QMessageBox::Information, text(title), text(question), QMessageBox::NoButton, dialog_parent());
        auto* const good = box->addButton(text(yes), QMessageBox::AcceptRole);
        box->addButton(text(no), QMessageBox::RejectRole);
        box->setTextFormat(Qt::PlainText);
        open_dialog<QMessageBox>(box, [=](QMessageBox& closed) { answer(closed.clickedButton() == good); });
    });
    return answered.value_or(false);
}

void ShellWindows::show_message(bool of_failure, std::string title, std::string message)
{
    thread_.ask<bool>([=, this](auto answer) {
        auto* const box = new QMessageBox(of_failure ? QMessageBox::Critical : QMessageBox::Information, text(title),
            text(message), QMessageBox::Ok, dialog_parent());
        box->setTextFormat(Qt::PlainText);
        open_dialog<QMessageBox>(box, [=](QMessageBox&) { answer(true); });
    });
}

Result<std::vector<Path>> ShellWindows::pick_paths(
    std::string title, bool folder, bool several, std::optional<FileFilter> filter)
{
    auto paths = thread_.ask<std::vector<Path>>([=, this](auto answer) {
        auto* const dialog = new QFileDialog(dialog_parent(), text(title));
        dialog->setFileMode(folder ? QFileDialog::Directory
                : several          ? QFileDialog::ExistingFiles
                                   : QFileDialog::ExistingFile);
        set_filter(*dialog, filter);
        open_dialog<QFileDialog>(dialog, [=](QFileDialog& closed) { answer(chosen_paths(closed)); });
    });
    if (!paths)
        return fail(Error("receiving on a closed channel", Cause::Closed));
    return *std::move(paths);
}

Result<std::optional<Path>> ShellWindows::pick_save_path(
    std::string title, std::string suggested_name, std::optional<FileFilter> filter)
{
    auto const paths = thread_.ask<std::vector<Path>>([=, this](auto answer) {
        auto* const dialog = new QFileDialog(dialog_parent(), text(title));
        dialog->setAcceptMode(QFileDialog::AcceptSave);
        set_filter(*dialog, filter);
        if (filter)
            dialog->setDefaultSuffix(text(filter->extensions.front()));
        dialog->selectFile(text(suggested_name));
        open_dialog<QFileDialog>(dialog, [=](QFileDialog& closed) { answer(chosen_paths(closed)); });
    });
    if (!paths)
        return fail(Error("receiving on a closed channel", Cause::Closed));
    return paths->empty() ? std::nullopt : std::optional(paths->front());
}

} // namespace zelvik
