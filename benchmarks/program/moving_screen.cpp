// Fills the screen with typical content of a screen share, 30 times a second: moving-screen text | game
// The squares in the top row encode the current time in milliseconds since 1970: its 24 lowest bits, lowest
// first.

#include <QGuiApplication>
#include <QPainter>
#include <QRandomGenerator>
#include <QRasterWindow>
#include <QScreen>
#include <QTimer>
#include <chrono>
#include <cmath>

namespace {

constexpr int side = 32, bits = 24;  // the width of a square in pixels, and the number of squares

QString words(QRandomGenerator& chance) {
    QString line;
    while (line.size() < 170) {
        for (auto letters = chance.bounded(2, 10); letters > 0; --letters)
            line += QChar('a' + chance.bounded(26));
        line += ' ';
    }
    return line;
}

QImage text(QSize screen) {
    QRandomGenerator chance(1);
    QImage page(screen.width(), 4 * screen.height(), QImage::Format_RGB32);
    page.fill(Qt::white);
    QPainter pen(&page);
    QFont font("DejaVu Sans");
    font.setPixelSize(16);
    pen.setFont(font);
    for (int line = 24; line < page.height(); line += 24) pen.drawText(40, line, words(chance));
    return page;
}

QImage landscape(QSize screen) {
    QRandomGenerator chance(1);
    QImage picture(2 * screen, QImage::Format_RGB32);
    picture.fill(QColor(90, 130, 70));
    QPainter pen(&picture);
    pen.setPen(Qt::NoPen);
    for (int i = 0; i < 20'000; ++i) {
        pen.setBrush(QColor::fromHsv(chance.bounded(360), chance.bounded(40, 180), chance.bounded(60, 250)));
        pen.drawEllipse(QPoint(chance.bounded(picture.width()), chance.bounded(picture.height())),
                        chance.bounded(2, 40), chance.bounded(2, 40));
    }
    return picture;
}

class MovingScreen : public QRasterWindow {
  public:
    MovingScreen(bool is_game, QSize size)
        : is_game(is_game), picture(is_game ? landscape(size) : text(size)) {
        setTitle("Moving screen");
        timer.setTimerType(Qt::PreciseTimer);
        timer.callOnTimeout([this] { update(); });
        timer.start(33);
    }

  private:
    void paintEvent(QPaintEvent*) override {
        QPainter pen(this);
        ++step;
        if (is_game) {  // moves the picture like a player who runs and looks around
            const double zoom = 1.4 + 0.3 * std::sin(step / 125.0);
            const QPointF corner(width() * (0.5 + 0.45 * std::sin(step / 225.0)),
                                 height() * (0.5 + 0.45 * std::cos(step / 175.0)));
            pen.drawImage(QRectF({}, QSizeF(size())), picture, QRectF(corner, QSizeF(size()) / zoom));
        } else {
            pen.drawImage(0, 0, picture, 0, 12 * step % (picture.height() - height()), width(), height());
        }
        const auto now = std::chrono::system_clock::now().time_since_epoch();
        const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
        for (int bit = 0; bit < bits; ++bit)
            pen.fillRect(bit * side, 0, side, side, time >> bit & 1 ? Qt::white : Qt::black);
    }

    const bool is_game;
    const QImage picture;
    QTimer timer;
    int step = 0;
};

}  // namespace

int main(int count, char** arguments) {
    QGuiApplication application(count, arguments);
    const auto screen = QGuiApplication::primaryScreen();
    MovingScreen window(application.arguments().contains("game"), screen->size());
    window.showFullScreen();
    return application.exec();
}
