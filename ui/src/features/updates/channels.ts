import type { Words } from '../../texts';

export interface UpdateStatus {
  phase: 'checking' | 'upToDate' | 'available' | 'unavailable';
  currentVersion: string;
  currentTimestamp: number; // Unix milliseconds, like the other
  channel: string;
  // Not while "checking":
  latestVersion?: string | null;
  latestTimestamp?: number | null;
  words?: Words; // why it is "unavailable"
  canUpdate?: boolean; // false while an update is being installed, and until the new version begins
  installation?: Words; // how far it is, or why it failed, where the program goes on meanwhile
}

export interface UpdateProgress {
  message: 'Download' | 'Install';
  progress: number; // from 0 to 1, of everything
  received?: number; // bytes
  total?: number;
}

declare module '../../backend/channels' {
  interface Requests {
    'app:open-updater-window': [null, unknown];
    'updater:refresh': [null, UpdateStatus];
    'updater:install': [null, { ok: true; version: string }];
    'updater:cancel': [null, null]; // while it is downloaded
    'updater:set-channel': [string, string];
  }
  interface Events {
    'updater:on-status': UpdateStatus;
    'updater:on-progress': UpdateProgress;
    'updater:on-log': { type: string; message: string };
    'updater:on-finish': { ok: boolean; words?: Words }; // a failure only when the window that began it has gone
  }
}
