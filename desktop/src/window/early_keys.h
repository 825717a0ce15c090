// Keeps what is typed in a new window until its page has focused a text field, and then passes it on.
#pragma once

#include <QElapsedTimer>
#include <QTimer>
#include <memory>
#include <vector>

class QKeyEvent;
class QWidget;

namespace zelvik {

// Owned by the window. It deletes itself once its work is done.
class EarlyKeys final : public QObject {
public:
    explicit EarlyKeys(QWidget& window);

protected:
    bool eventFilter(QObject* receiver, QEvent*) override;

private:
    void pass_on();

    QWidget& window_;
    QTimer timer_;
    QElapsedTimer age_;
    std::vector<std::unique_ptr<QKeyEvent>> keys_;
};

} // namespace zelvik
