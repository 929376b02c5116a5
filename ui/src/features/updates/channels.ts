import type { Words } from '../../texts';

export interface UpdateStatus {
  phase: 'checking' | 'upToDate' | 'available' | 'unavailable';
  currentVersion: string;
  currentTimestamp: number; // Unix milliseconds, like `latestTimestamp`
  channel: string;
  // The members below are missing while the phase is "checking".
  latestVersion?: string | null;
  latestTimestamp?: number | null;
  words?: Words; // the reason if the phase is "unavailable"
  canUpdate?: boolean; // false during an installation, and until the new version starts
  installation?: Words; // the progress of a running installation, or the error if it has failed
}

export interface UpdateProgress {
  message: 'Download' | 'Install';
  progress: number; // from 0 to 1, for download and installation together
  received?: number; // bytes
  total?: number;
}

declare module '../../backend/channels' {
  interface Requests {
    'app:open-updater-window': [null, unknown];
    'updater:refresh': [null, UpdateStatus];
    'updater:install': [null, { ok: true; version: string }];
    'updater:cancel': [null, null]; // possible only during the download
    'updater:set-channel': [string, string];
  }
  interface Events {
    'updater:on-status': UpdateStatus;
    'updater:on-progress': UpdateProgress;
    'updater:on-log': { type: string; message: string };
    // Sent when the setup of the new version has started (`ok` is true), or when the update has failed. A
    // failure is only sent if the window that started the update is closed. Otherwise that window shows the
    // error.
    'updater:on-finish': { ok: boolean; words?: Words };
  }
}
