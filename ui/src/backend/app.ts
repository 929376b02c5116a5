import type { Words } from '../texts';

// Names of external services that the program can use. A build may have only some of them.
export type Service = 'forum' | 'serverList' | 'updates' | 'catalog' | 'reports' | 'nicknames' | 'videos';

export interface ConnectLink {
  address: string;
  password: string | null;
  channelPassword: string | null;
  defaultChannel: string | null;
  nickname: string | null;
  privilegeKey: string | null;
  raw: string;
}

// Which parts of the main window are shown. The requests for these values ('app:get-view-preferences' and
// 'app:patch-view-preferences') also read and store other settings of the pages.
export interface ViewPreferences {
  showToolbar: boolean;
  showServerTabs: boolean;
  showStatusBar: boolean;
  showMasterVolume: boolean;
  showHostBanner: boolean;
  showInfoPanel: boolean;
  showSeasonalEffects: boolean;
  channelTreePoppedOut: boolean;
}

export interface ContextMenuItem {
  type?: 'separator' | 'checkbox' | 'normal';
  id?: string;
  label?: string;
  enabled?: boolean;
  checked?: boolean;
  // A menu item can have an icon in three forms. `iconDataUrl` is used first, then `iconId`, and then `icon`.
  iconDataUrl?: string;
  iconId?: number; // id of an icon on the server
  serverUniqueId?: string;
  icon?: string; // a name in sprite.svg
  submenu?: ContextMenuItem[];
}

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface Autostart {
  supported: boolean;
  enabled: boolean;
  startHidden: boolean;
}

export interface AboutInfo {
  productName: string;
  version: string;
  protocolVersion: string;
  buildTimestamp: number; // Unix milliseconds
  buildType: string;
  channel: string;
  shellVersion?: string;
  webviewVersion: string;
  os: string;
  arch: string;
  packages?: Record<string, string[]>;
}

// The colours that a theme gives to the desktop's menus and dialogs, as "#rrggbb".
export interface NativeColors {
  background: string;
  menu: string;
  text: string;
  muted: string;
  highlight: string;
  onHighlight: string;
}

declare module './channels' {
  interface Requests {
    'context-menu:show': [{ items: ContextMenuItem[]; x: number; y: number }, string | null];
    'app:confirm-quit': [{ quit?: boolean; tray?: boolean }, null];
    // `on`: the page has unsaved work, so the program must ask before it quits
    'app:hold-quit': [{ on: boolean }, null];
    'app:get-autostart': [null, Autostart | null];
    'app:set-autostart': [{ enabled?: boolean; startHidden?: boolean }, Autostart];
    'app:get-pending-connect-url': [null, ConnectLink | null];
    'app:read-connect-link': [{ text: string }, ConnectLink | null]; // null = the text is no link
    'app:sync-application-language': [{ language?: string }, { ok: boolean; language: string }];
    'app:get-changelog': [string, string];
    'app:get-about-info': [null, AboutInfo];
    'app:list-services': [null, Service[]]; // only those that have an address
    'app:show-save-dialog': [{ title?: string; defaultPath?: string }, string];
    // Returns a path, or with `multiSelections` a list of paths. null = the user has cancelled.
    'app:show-open-dialog': [
      { title?: string; filters?: FileFilter[]; multiSelections?: boolean },
      string | string[] | null,
    ];
    // Lets the user choose the folder for files with these `names`. `taken` lists the names that already
    // exist in the chosen folder. null = the user has cancelled.
    'app:choose-folder': [{ title?: string; names: string[] }, { folder: string; taken: string[] } | null];
    'app:write-binary-file': [{ path: string; data: Uint8Array }, null];
    'app:set-color-scheme': [{ scheme: 'dark' | 'light'; colors?: NativeColors }, null];
    'app:set-plain-question': [{ isOpen: boolean; takesPassword: boolean }, null];
    'app:log-renderer-error': [{ window: string; kind: string; message: string; stack: string }, null];
    'app:get-view-preferences': [null, ViewPreferences];
    'app:patch-view-preferences': [object, ViewPreferences]; // only the members that change
    'app:focus-main-window': [null, null];
    'app:call-to-main-window': [null, null]; // highlights the main window without moving the focus to it
    'app:resize-current-window': [{ width?: number; height?: number; keepsTop?: boolean }, Ok];
    'app:flash-frame': [null, null];
    'app:shows-attention': [null, boolean]; // whether the user would see a flashing button in the taskbar
    'app:sync-talk-glow-color': [{ color: string }, { ok: boolean; color: string }];
    'app:open-settings-window': [{ page?: string }, Ok];
    'app:open-profiles-window': [null, Ok];
    'app:open-profile-create-window': [null, Ok];
    'app:open-connect-window': [null, null];
    'app:open-server-list-window': [null, Ok];
    'app:open-channel-edit-window': [
      OnServer<{ mode?: 'create' | 'edit'; channelId?: string; parentChannelId?: string; name?: string }>,
      Ok,
    ];
    'app:open-channel-description-window': [OnServer<{ channelId: string; name?: string }>, Ok];
    'app:open-server-edit-window': [OnServer, Ok];
    'app:open-dialog-window': [
      { view: string; params?: Record<string, string | number | boolean | undefined> },
      Ok,
    ];
    'app:open-url-preview': [{ url: string }, Ok];
    'app:open-external': [string, null];
    // The answer comes when the text is in the clipboard. The page must not close before that.
    'app:copy-text': [string, null];
    'app:open-channel-tree-window': [null, Ok];
    'app:close-channel-tree-window': [null, Ok];
    'app:get-channel-tree-popout-state': [null, { open: boolean }];
  }
  interface Events {
    'app:on-application-language-changed': { language: string };
    'app:on-data-gone': { folder: string };
    'app:on-data-unsaved': { words: Words };
    'app:on-quit-confirm': { connected: boolean; unsaved: string[]; forUpdate: boolean };
    'app:on-lost-page-back': null;
    'app:on-main-window-wanted': null;
    'app:on-quit-unneeded': null;
    'app:on-quit-wanted': null;
    'app:on-connect-url': ConnectLink;
    'app:on-view-preferences-changed': ViewPreferences;
    'app:on-channel-tree-popout-changed': { open: boolean };
  }
}
