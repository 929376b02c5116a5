#include "desktop/qt/dialogs.h"

#include <QAbstractItemView>
#include <QDir>
#include <QEventLoop>
#include <QFileSystemModel>
#include <QGridLayout>
#include <QGuiApplication>
#include <QInputDialog>
#include <QLabel>
#include <QLibraryInfo>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QRegularExpression>
#include <QScopeGuard>
#include <QScreen>
#include <QSettings>
#include <QStandardPaths>
#include <QStyle>
#include <QTimer>
#include <algorithm>
#include <chrono>
#include <future>
#include <thread>
#include <utility>
#include <vector>

#include "base/translations.h"
#include "desktop/qt/conversions.h"
#include "desktop/qt/menus.h"

namespace kq {
namespace {

constexpr std::chrono::seconds time_to_read{1};
constexpr std::chrono::milliseconds patience_with_disk{500};

// Shortens a text for a dialog. A dialog grows with its text, so a long text could push the buttons off the
// screen.
QString fitting_text(QString text, const QWidget& dialog) {
    static const QRegularExpression long_word("(\\S{40})(?=\\S)");
    text.replace(long_word, QStringLiteral("\\1\u200b"));  // a zero-width space, where a line may break
    constexpr int width = 450;
    const int most_high = dialog.screen()->availableGeometry().height() / 2;
    auto height = [&] {
        return dialog.fontMetrics().boundingRect({0, 0, width, 1 << 20}, Qt::TextWordWrap, text).height();
    };
    if (height() <= most_high) return text;
    while (height() > most_high) text.chop(text.size() / 10 + 1);
    return text + QStringLiteral("…");
}

void open_dialog(QDialog* dialog, Window* window) {
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    if (!window || is_ours(window->world())) return dialog->open();
    dialog->setWindowIcon(window->windowIcon());
    show_as(window->world(), *dialog, [&] { window->show_question(dialog); });
}

// Returns how wide the dialog must be to show its whole title. The title tells the user who is asking, and
// window managers cut long titles off.
int width_of_title(const QWidget& dialog) {
    constexpr int buttons = 160;
    auto wanted =
        // Adds a fifth to the width of the text, since window managers may show the title in bold.
        dialog.fontMetrics().horizontalAdvance(dialog.windowTitle()) * 6 / 5 + buttons;
    return std::min(wanted, dialog.screen()->availableGeometry().width() / 2);
}

// Returns the folders that exist. Each folder is checked in its own thread with a timeout. Otherwise a
// network share that does not answer would block all windows.
QStringList present(const QStringList& folders) {
    std::vector<std::future<bool>> answers;
    for (const QString& folder : folders) {
        std::promise<bool> seen;
        answers.push_back(seen.get_future());
        std::thread([folder, seen = std::move(seen)]() mutable {
            seen.set_value(QDir(folder).exists());
        }).detach();
    }
    QStringList found;
    const auto end = std::chrono::steady_clock::now() + patience_with_disk;
    for (std::size_t i = 0; i < answers.size(); ++i)
        if (answers[i].wait_until(end) == std::future_status::ready && answers[i].get())
            found << folders[qsizetype(i)];
    return found;
}

// The user's usual folders, for the sidebar of Qt's own file dialog. Native file dialogs have their own
// sidebar.
QList<QUrl> usual_places() {
    QStringList folders;
    for (auto kind :
         {QStandardPaths::HomeLocation, QStandardPaths::DesktopLocation, QStandardPaths::DocumentsLocation,
          QStandardPaths::DownloadLocation, QStandardPaths::MusicLocation, QStandardPaths::PicturesLocation})
        folders << QStandardPaths::writableLocation(kind);
    folders.removeDuplicates();
    QList<QUrl> places;
    for (const QString& folder : present(folders)) places << QUrl::fromLocalFile(folder);
    return places;
}

// Creates a file dialog. Qt stores the last used folder and the folders of the sidebar in settings that all
// Qt programs share. A new dialog would read all of these folders, and hang if one of them is on a disk that
// does not answer. So they are removed from the settings while the dialog is created.
QFileDialog* without_last_places(const std::function<QFileDialog*()>& make) {
    QSettings known(QSettings::UserScope, "QtProject");
    std::map<QString, QVariant> others;
    for (const char* folders : {"FileDialog/lastVisited", "FileDialog/shortcuts"}) {
        others[folders] = known.value(folders);
        known.remove(folders);
    }
    auto put_back = [others] {
        QSettings now(QSettings::UserScope, "QtProject");
        for (auto& [folders, value] : others)
            value.isValid() ? now.setValue(folders, value) : now.remove(folders);
    };
    QFileDialog* dialog = make();
    put_back();
    // When the dialog is deleted, it writes its own folders into Qt's settings. So restore the previous
    // folders then, too.
    QObject::connect(dialog, &QObject::destroyed, put_back);
    return dialog;
}

// Deletes a file dialog without blocking the program. The dialog's destructor waits until the dialog has read
// its current folder. If that folder is on a network share that does not answer, all windows could be blocked
// for minutes. The dialog reads its folders one after the other. So this function makes it read a small local
// folder last, and deletes the dialog after that.
void delete_when_idle(QFileDialog* dialog) {
    const QString last = "/proc/self/task";
    auto* list = dialog->findChild<QFileSystemModel*>();  // null for a native dialog of the desktop
    const auto place = list ? list->index(last) : QModelIndex();
    if (!list || !list->canFetchMore(place)) return dialog->deleteLater();
    dialog->setParent(nullptr);  // the dialog must survive if its window closes meanwhile
    QObject::connect(list, &QFileSystemModel::directoryLoaded, dialog, [=](const QString& read) {
        if (read == last) dialog->deleteLater();
    });
    list->fetchMore(place);
}

// Whether the dialog's icons are visible on its background. The icons come from the desktop, and some only
// suit the desktop's own colours.
bool has_visible_icons(const QFileDialog& dialog) {
    constexpr int least_contrast = 60;
    auto icon = dialog.style()->standardIcon(QStyle::SP_FileDialogToParent, nullptr, &dialog);
    const QImage drawn = icon.pixmap(16).toImage();
    int points = 0, light = 0;
    for (int x = 0; x < drawn.width(); ++x)
        for (int y = 0; y < drawn.height(); ++y)
            if (auto point = drawn.pixelColor(x, y); point.alpha() > 127) {
                ++points;
                light += point.lightness();
            }
    auto background = dialog.palette().color(QPalette::Window).lightness();
    return points == 0 || std::abs(light / points - background) >= least_contrast;
}

QStringList name_filters(const std::vector<FileFilter>& wanted) {
    QStringList filters;
    for (const FileFilter& filter : wanted) {
        QStringList patterns;
        // In some native dialogs, the pattern "*.zip" does not find "a.ZIP", so add "*.ZIP".
        for (const std::string& extension : filter.extensions)
            if (auto ending = text(extension); ending == "*")
                patterns << "*";
            else
                patterns << "*." + ending << "*." + ending.toUpper();
        filters << text(filter.name) + " (" + patterns.join(' ') + ")";
    }
    return filters;
}

void set_kind(QFileDialog& dialog, FileDialog::Kind kind) {
    using enum FileDialog::Kind;
    dialog.setAcceptMode(kind == save ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
    switch (kind) {
        case open:
            return dialog.setFileMode(QFileDialog::ExistingFile);
        case open_several:
            return dialog.setFileMode(QFileDialog::ExistingFiles);
        case save:
            return dialog.setFileMode(QFileDialog::AnyFile);
        case folder:
            return dialog.setFileMode(QFileDialog::Directory);
        case several_folders:
            dialog.setFileMode(QFileDialog::Directory);
            // Native file dialogs cannot select several folders, so use Qt's own dialog.
            dialog.setOption(QFileDialog::DontUseNativeDialog);
            for (auto* list : dialog.findChildren<QAbstractItemView*>())
                list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    }
}

// Returns the files whose names the user has typed, like "one" "other". Only Qt's own dialog has a field for
// that.
QStringList typed_in(const QFileDialog& dialog) {
    auto* field = dialog.findChild<QLineEdit*>("fileNameEdit");
    QStringList parts = field ? field->text().split('"') : QStringList(), files;
    for (int i = 1; i < parts.size(); i += 2)  // every second part is between quotes
        if (QFileInfo file(dialog.directory(), parts[i]); !parts[i].isEmpty() && file.exists())
            files << file.filePath();
    return files;
}

}  // namespace

Window* find(const OpenWindows& windows, const std::string& label) {
    auto found = windows.find(label);
    return found == windows.end() ? nullptr : found->second;
}

QPalette Dialogs::colours_for(const Window* owner) const {
    const Window* seen = owner && owner->isVisible() ? owner : find(windows, "main");
    return seen ? seen->palette() : QPalette();
}

void Dialogs::prepare(QDialog& dialog, const Window* owner) const {
    follow_writing_direction();
    dialog.setPalette(colours_for(owner));
    // If a dialog belongs to a hidden window, it could be covered by other windows that are always on top,
    // for example those of the same plugin. So the dialog is always on top, too.
    auto covers = [&](auto& each) {
        const Window& window = *each.second;
        return window.world().name == owner->world().name && window.isVisible() &&
               window.windowFlags().testFlag(Qt::WindowStaysOnTopHint);
    };
    if (owner && !owner->isVisible() && std::ranges::any_of(windows, covers))
        dialog.setWindowFlag(Qt::WindowStaysOnTopHint);
}

void Dialogs::show_message(const MessageDialog& wanted, std::function<void(std::string)> answer) {
    static constexpr QMessageBox::Icon icons[] = {QMessageBox::Information, QMessageBox::Warning,
                                                  QMessageBox::Critical};
    Window* window = find(windows, wanted.window);
    auto* box = new QMessageBox(window);
    prepare(*box, window);
    box->setIcon(icons[int(wanted.kind)]);
    box->setWindowTitle(text(wanted.title));
    box->setTextFormat(Qt::PlainText);
    box->setText(fitting_text(text(wanted.text), *box));
    for (const std::string& label : wanted.buttons) {
        bool is_last = &label == &wanted.buttons.back();
        auto* button = box->addButton(text(label).replace('&', "&&"),
                                      is_last ? QMessageBox::RejectRole : QMessageBox::AcceptRole);
        if (is_last) box->setEscapeButton(button);
        if (wanted.is_unasked && (!is_last || wanted.buttons.size() == 1)) {
            button->setEnabled(false);
            QTimer::singleShot(time_to_read, button, [button] { button->setEnabled(true); });
        }
        if (&label == (wanted.is_unasked ? &wanted.buttons.back() : &wanted.buttons.front()))
            box->setDefaultButton(button);
        QObject::connect(button, &QAbstractButton::clicked, [answer, label] { answer(label); });
    }
    // The title does not affect the width of a message box, but the box's content does. So add an invisible
    // item that is wide enough for the title.
    auto* parts = static_cast<QGridLayout*>(box->layout());
    parts->addItem(new QSpacerItem(width_of_title(*box), 0), parts->rowCount(), 0, 1, parts->columnCount());
    open_dialog(box, window);
}

void Dialogs::take_back_messages(Window& window) {
    for (auto* box : window.findChildren<QMessageBox*>()) box->reject();
}

void Dialogs::ask_for_text(const MessageDialog& wanted, const std::string& start,
                           std::function<void(std::string)> answer) {
    Window* window = find(windows, wanted.window);
    auto* dialog = new QInputDialog(window);
    prepare(*dialog, window);
    dialog->setWindowTitle(text(wanted.title));
    dialog->setLabelText(fitting_text(text(wanted.text), *dialog));
    for (auto* label : dialog->findChildren<QLabel*>()) {
        label->setTextFormat(Qt::PlainText);
        label->setWordWrap(true);
    }
    dialog->setTextValue(text(start));
    dialog->setMinimumWidth(width_of_title(*dialog));
    dialog->setOkButtonText(text(wanted.buttons.front()));
    dialog->setCancelButtonText(text(wanted.buttons.back()));
    QObject::connect(dialog, &QDialog::finished, [dialog, answer](int result) {
        if (result == QDialog::Accepted) answer(dialog->textValue().toStdString());
    });
    open_dialog(dialog, window);
}

void Dialogs::choose_files(const FileDialog& wanted, std::function<void(QStringList)> answer) {
    QFileDialog* dialog = file_dialog(wanted);
    QObject::connect(dialog, &QFileDialog::finished,
                     [this, dialog, answer](int result) { answer(chosen_in(*dialog, result)); });
    dialog->open();
}

QStringList Dialogs::wait_for_files(const FileDialog& wanted) {
    QStringList files;
    QEventLoop loop;
    QFileDialog* dialog = file_dialog(wanted);
    QObject::connect(dialog, &QFileDialog::finished, &loop, [&, dialog](int result) {
        files = chosen_in(*dialog, result);
        loop.quit();
    });
    QObject::connect(dialog, &QObject::destroyed, &loop, &QEventLoop::quit);
    dialog->open();
    loop.exec();
    return files;
}

QFileDialog* Dialogs::file_dialog(const FileDialog& wanted) {
    follow_language();
    Window* window = find(windows, wanted.window);
    QFileDialog* dialog = without_last_places(
        [&] { return new QFileDialog(window, text(wanted.title), begin_at(text(wanted.start))); });
    prepare(*dialog, window);
    QObject::connect(dialog, &QFileDialog::finished, [dialog] { delete_when_idle(dialog); });
    if (!has_visible_icons(*dialog)) dialog->setPalette(QGuiApplication::palette());
    dialog->setSidebarUrls(usual_places());
    set_kind(*dialog, wanted.kind);
    dialog->setOption(QFileDialog::HideNameFilterDetails);
    if (auto filters = name_filters(wanted.filters); !filters.isEmpty()) dialog->setNameFilters(filters);
    return dialog;
}

// Returns the folder or file with which a dialog begins. Otherwise Qt would use the folder from which the
// program was started.
QString Dialogs::begin_at(const QString& wanted) {
    if (QDir::isAbsolutePath(wanted)) return wanted;
    if (last_folder.isEmpty() || present({last_folder}).isEmpty())
        last_folder = QStandardPaths::writableLocation(QStandardPaths::DownloadLocation);
    if (present({last_folder}).isEmpty()) last_folder = QDir::homePath();
    return QDir(last_folder).filePath(wanted);
}

QStringList Dialogs::chosen_in(QFileDialog& dialog, int result) {
    // Qt remembers the dialog's last folder until this process ends. Replace it by the home folder.
    auto go_home = qScopeGuard([&] { dialog.setDirectoryUrl(QUrl::fromLocalFile(QDir::homePath())); });
    if (result != QDialog::Accepted) return {};
    // Qt's result lacks files that its list does not show, like hidden files or those in a slow folder. So
    // add the names that the user has typed.
    QStringList files;
    if (dialog.acceptMode() == QFileDialog::AcceptOpen) files = typed_in(dialog);
    files << dialog.selectedFiles();
    files.removeDuplicates();
    if (!files.empty()) {
        QFileInfo chosen(files.front());
        last_folder = chosen.isDir() ? chosen.filePath() : chosen.path();
    }
    return files;
}

// Loads Qt's own texts in the current language. Users see them if the desktop has no file dialog of its own.
void Dialogs::follow_language() {
    if (std::exchange(language, current_locale()) == current_locale()) return;
    QCoreApplication::removeTranslator(&qt_texts);
    if (qt_texts.load("qtbase_" + text(current_locale()), QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(&qt_texts);
}

}  // namespace kq
