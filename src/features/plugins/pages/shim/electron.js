const { info, rpc, rpcSync, EventEmitter, uncaught } = window.__tkq;

const ignore = () => {};
const withoutMissing = (object) =>
  Object.fromEntries(Object.entries(object).filter(([, value]) => value !== undefined));

// ---- Windows, which show pages that the plugin serves itself

const windows = new Map();
let lastWindow = 0;

const pageOf = (address) => address.replace(/#.*/s, '');

class WebContents extends EventEmitter {
  constructor(owner) {
    super();
    this.id = owner.id;
    this.owner = owner;
  }
  async executeJavaScript(code) {
    if (this.isLoading()) await new Promise((done) => this.once('did-stop-loading', done));
    if (this.owner.destroyed || !this.owner.opened) return;
    await rpc('window.action', { winId: this.id, action: 'eval', code: String(code) });
  }
  isDestroyed() {
    return this.owner.destroyed;
  }
  isLoading() {
    return this.owner.loading;
  }
  getURL() {
    return this.owner.address;
  }
  send() {
    console.warn('[plugin-host] webContents.send wird nicht unterstützt');
  }
  reload() {
    if (this.owner.address) this.owner.loadURL(this.owner.address).catch(ignore);
  }
  setWindowOpenHandler() {}
  openDevTools() {}
  closeDevTools() {}
}

export class BrowserWindow extends EventEmitter {
  constructor(options = {}) {
    super();
    this.id = ++lastWindow;
    this.options = { ...options };
    this.destroyed = false;
    this.opened = false;
    this.loading = false;
    this.visible = this.options.show !== false;
    this.title = String(this.options.title ?? info.name);
    this.address = '';
    this.webContents = new WebContents(this);
    windows.set(this.id, this);
  }
  static getAllWindows() {
    return [...windows.values()];
  }
  static getFocusedWindow() {
    return null;
  }
  static fromId(id) {
    return windows.get(id) ?? null;
  }

  async loadURL(url) {
    if (this.destroyed) throw new Error('Object has been destroyed');
    const { width, height, minWidth, minHeight, resizable, alwaysOnTop, backgroundColor } = this.options;
    const options = { width, height, minWidth, minHeight, resizable, alwaysOnTop, backgroundColor };
    const [before, address] = [this.address, String(url)];
    const wasOpen = this.opened;
    const isSamePage = address !== before && pageOf(address) === pageOf(before);
    Object.assign(this, { address, opened: true, loading: this.loading || !isSamePage });
    try {
      await rpc('window.open', {
        winId: this.id,
        url: address,
        options: withoutMissing({ title: this.title, show: this.visible, ...options }),
      });
    } catch (error) {
      if (error.code !== 'ERR_CONNECTION_REFUSED') {
        Object.assign(this, { address: before, opened: wasOpen, loading: false });
        this.webContents.emit('did-stop-loading');
      } // if the server refuses the connection, the window still opens and shows the error
      throw error;
    }
  }
  async loadFile() {
    throw new Error(
      'BrowserWindow.loadFile wird in Talvori KQ nicht unterstützt — bitte eine lokale http-Seite laden',
    );
  }

  act(action, more) {
    if (this.destroyed || !this.opened) return;
    rpc('window.action', { winId: this.id, action, ...more }).catch(ignore);
  }
  show() {
    this.visible = true;
    this.act('show');
  }
  showInactive() {
    this.visible = true;
    this.act('showInactive');
  }
  focus() {
    this.visible = true;
    this.act('focus');
  }
  hide() {
    this.visible = false;
    this.act('hide');
  }
  close() {
    if (this.opened) this.act('close');
    else this.markClosed();
  }
  destroy() {
    this.close();
  }
  minimize() {
    this.act('minimize');
  }
  maximize() {
    this.act('maximize');
  }
  restore() {
    this.act('restore');
  }
  center() {
    this.act('center');
  }
  setTitle(title) {
    this.title = String(title);
    this.act('setTitle', { title: this.title });
  }
  getTitle() {
    return this.title;
  }
  setSize(width, height) {
    Object.assign(this.options, { width, height });
    this.act('setSize', { width, height });
  }
  setAlwaysOnTop(value) {
    this.options.alwaysOnTop = Boolean(value);
    this.act('setAlwaysOnTop', { value: Boolean(value) });
  }
  setBackgroundColor(color) {
    this.options.backgroundColor = String(color);
    this.act('setBackgroundColor', { color: String(color) });
  }
  isDestroyed() {
    return this.destroyed;
  }
  isVisible() {
    return this.visible && !this.destroyed;
  }
  isFocused() {
    return false;
  }
  isMinimized() {
    return false;
  }
  blur() {}
  setMenu() {}
  setMenuBarVisibility() {}
  removeMenu() {}
  setAutoHideMenuBar() {}
  setIcon() {}
  setResizable() {}
  setSkipTaskbar() {}

  markClosed() {
    if (this.destroyed) return;
    this.destroyed = true;
    windows.delete(this.id);
    this.emit('close', { preventDefault: ignore });
    this.emit('closed');
    this.webContents.emit('did-stop-loading');
  }
}

window.__tkq.windowEvent = ({ winId, event }) => {
  const target = windows.get(winId);
  if (!target) return;
  if (event === 'closed') return target.markClosed();
  if (event !== 'did-finish-load') return void target.emit(event);
  target.loading = false;
  for (const name of ['dom-ready', 'did-finish-load', 'did-stop-loading']) target.webContents.emit(name);
  target.emit('ready-to-show');
};

// ---- Dialogs

// The functions for dialogs may get the parent window as their first argument.
function optionsOf(args) {
  if (args.length > 1) return args[1] ?? {};
  return args[0] instanceof BrowserWindow ? {} : (args[0] ?? {});
}
const openArguments = ({ title, defaultPath, properties = ['openFile'], filters = [] }) => ({
  title,
  defaultPath,
  properties,
  filters,
});
const saveArguments = ({ title, defaultPath, filters = [] }) => ({ title, defaultPath, filters });
const messageArguments = ({ title, message, detail }) => ({
  title,
  message: [message, detail].filter(Boolean).join('\n\n'),
});

export const dialog = {
  showOpenDialog: async (...args) => rpc('dialog.open', openArguments(optionsOf(args))),
  showOpenDialogSync(...args) {
    const { canceled, filePaths } = rpcSync('dialog.open', openArguments(optionsOf(args)));
    return canceled ? undefined : filePaths;
  },
  showSaveDialog: async (...args) => rpc('dialog.save', saveArguments(optionsOf(args))),
  showSaveDialogSync(...args) {
    const { canceled, filePath } = rpcSync('dialog.save', saveArguments(optionsOf(args)));
    return canceled ? undefined : filePath;
  },
  showMessageBox: async (...args) => rpc('dialog.message', messageArguments(optionsOf(args))),
  showMessageBoxSync: (...args) => rpcSync('dialog.message', messageArguments(optionsOf(args))).response,
  showErrorBox(title, content) {
    rpc('dialog.message', { title, message: content }).catch(ignore);
  },
};

// ---- Global keys

const shortcutCallbacks = new Map();

export const globalShortcut = {
  register(accelerator, callback) {
    if (shortcutCallbacks.has(accelerator)) return false;
    const isTaken = Boolean(rpcSync('shortcut.register', { accel: accelerator }));
    if (isTaken) shortcutCallbacks.set(accelerator, callback);
    return isTaken;
  },
  registerAll(accelerators, callback) {
    for (const accelerator of accelerators) globalShortcut.register(accelerator, callback);
  },
  unregister(accelerator) {
    shortcutCallbacks.delete(accelerator);
    rpcSync('shortcut.unregister', { accel: accelerator });
  },
  unregisterAll() {
    shortcutCallbacks.clear();
    rpcSync('shortcut.unregisterAll');
  },
  isRegistered: (accelerator) => shortcutCallbacks.has(accelerator),
};

window.__tkq.shortcutFire = (accelerator) => {
  try {
    shortcutCallbacks.get(accelerator)?.();
  } catch (error) {
    uncaught(error);
  }
};

// ---- `nativeTheme`, `shell`, `app` and others

const darkness = window.matchMedia?.('(prefers-color-scheme: dark)');

class NativeTheme extends EventEmitter {
  themeSource = 'system';
  shouldUseHighContrastColors = false;
  shouldUseInvertedColorScheme = false;
  get shouldUseDarkColors() {
    if (this.themeSource === 'dark' || this.themeSource === 'light') return this.themeSource === 'dark';
    return darkness?.matches ?? true;
  }
}
export const nativeTheme = new NativeTheme();
darkness?.addEventListener('change', () => nativeTheme.emit('updated'));

export const shell = {
  async openExternal(url) {
    await rpc('shell.open', { url: String(url) });
  },
  openPath: async (path) => `shell.openPath wird nicht unterstützt: ${path}`,
  showItemInFolder() {},
  beep() {},
};

const refuseToQuit = () => console.warn('[plugin-host] app.quit() ignoriert');

export const app = Object.assign(new EventEmitter(), {
  getVersion: () => info.appVersion ?? '',
  getName: () => 'Talvori KQ',
  getPath: () => info.pluginPath,
  getAppPath: () => info.pluginPath,
  getLocale: () => navigator.language || 'de',
  isReady: () => true,
  whenReady: async () => {},
  isPackaged: true,
  quit: refuseToQuit,
  exit: refuseToQuit,
});

const refuseMessages = () => console.warn('[plugin-host] ipcMain wird nicht unterstützt');

export const ipcMain = {
  on: refuseMessages,
  handle: refuseMessages,
  removeHandler() {},
  removeListener() {},
};

export const screen = {
  getPrimaryDisplay: () => ({
    workAreaSize: { width: window.screen?.availWidth ?? 1920, height: window.screen?.availHeight ?? 1080 },
    scaleFactor: window.devicePixelRatio || 1,
  }),
  getAllDisplays: () => [screen.getPrimaryDisplay()],
};

export const Menu = {
  setApplicationMenu() {},
  buildFromTemplate: () => ({ popup() {} }),
};

export default { BrowserWindow, dialog, globalShortcut, nativeTheme, shell, app, ipcMain, screen, Menu };
