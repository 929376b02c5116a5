#include "desktop/qt/graphics.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QOffscreenSurface>
#include <QOpenGLContext>
#include <QOpenGLFunctions>
#include <QQuickWindow>

namespace kq {
namespace {

// Searches for the device files of graphics cards: those of the kernel, of one manufacturer's driver, and of
// Linux within Windows. The alternative is to load OpenGL and ask it, but that takes longer than the rest of
// the start.
bool has_graphics_card() {
    return !QDir("/dev/dri").entryList({"renderD*"}, QDir::System).isEmpty() ||
           QFile::exists("/dev/nvidia0") || QFile::exists("/dev/dxg");
}

// Whether the processor only emulates OpenGL. The program already has an OpenGL context here, so this check
// is cheap.
bool is_played_by_processor(QOpenGLContext* context) {
    QOffscreenSurface surface;
    surface.create();
    if (!context || !context->makeCurrent(&surface)) return true;
    auto name = reinterpret_cast<const char*>(context->functions()->glGetString(GL_RENDERER));
    auto renderer = QString::fromUtf8(name).toLower();
    context->doneCurrent();
    for (auto player : {"llvmpipe", "softpipe", "swrast", "software rasterizer", "swiftshader"})
        if (renderer.contains(player)) return true;
    return false;
}

void draw_without_opengl() {
    QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
}

bool user_has_chosen() {
    return qEnvironmentVariableIsSet("QT_QUICK_BACKEND");
}

// When the QApplication starts, Qt loads OpenGL to find out what it can do. Without a graphics card, that
// would load a software emulation of 90 MB. So this environment variable hides OpenGL from Qt during the
// start. Programs that are opened later can use OpenGL.
constexpr auto opengl_for_windows = "QT_XCB_GL_INTEGRATION";
bool is_opengl_hidden = false;

void hide_opengl() {
    if (!qEnvironmentVariableIsEmpty(opengl_for_windows)) return;
    is_opengl_hidden = qputenv(opengl_for_windows, "none");
}

}  // namespace

void prepare_graphics() {
    if (has_graphics_card() || user_has_chosen()) {
        // The browser draws into the OpenGL contexts of the windows, so these have to be shared.
        QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
        return;
    }
    draw_without_opengl();
    hide_opengl();
}

void choose_graphics() {
    if (is_opengl_hidden) qputenv(opengl_for_windows, "");
    if (!QCoreApplication::testAttribute(Qt::AA_ShareOpenGLContexts) || user_has_chosen()) return;
    if (is_played_by_processor(QOpenGLContext::globalShareContext())) draw_without_opengl();
}

}  // namespace kq
