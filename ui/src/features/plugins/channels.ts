import type { Words } from '../../texts';

export interface Plugin {
  id: string;
  name: string;
  version: string;
  description?: string;
  permissions: string[];
  enabled: boolean;
  running: boolean; // also true while the plugin starts or stops
  starting?: true;
  canOpenUi: boolean;
  wantsDigits?: true; // the plugin wants to receive the keys of the number pad; the user has to agree first
  newPermissions?: string[]; // permissions that the user has to accept before the plugin's next start
  catalogId?: string;
  error?: string; // why the plugin does not run, or another problem with it
  errorWords?: Words;
  mistake?: string; // an error in the plugin's script, although the plugin is still running
  unreadable?: true; // the plugin's manifest cannot be read
}

declare module '../../backend/channels' {
  interface Requests {
    'plugins:list': [null, Plugin[]];
    'plugins:enable': [{ id: string }, Plugin[]]; // also accepts all permissions that the plugin wants
    'plugins:disable': [{ id: string }, Plugin[]];
    'plugins:answer-digits': [{ id: string; allowed: boolean }, null];
    'plugins:restart': [{ id: string }, Plugin[]];
    'plugins:open-ui': [{ id: string }, { ok: boolean }];
    'plugins:uninstall': [{ id: string }, Plugin[]];
    'plugins:open-folder': [{ id?: string }, null];
  }
  interface Events {
    'plugins:on-changed': Plugin[];
  }
}
