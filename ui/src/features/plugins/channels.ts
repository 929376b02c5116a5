import type { Words } from '../../texts';

export interface Plugin {
  id: string;
  name: string;
  version: string;
  description?: string;
  permissions: string[];
  enabled: boolean;
  running: boolean; // also while it starts or ends
  starting?: true;
  canOpenUi: boolean;
  wantsDigits?: true; // of the number pad, which it hears only once the user has agreed
  newPermissions?: string[]; // there as long as the user has to agree before it starts
  catalogId?: string;
  error?: string; // why it does not run, or what is wrong with it
  errorWords?: Words;
  mistake?: string; // its script has met one, and goes on
  unreadable?: true; // its manifest: there is only a folder
}

declare module '../../backend/channels' {
  interface Requests {
    'plugins:list': [null, Plugin[]];
    'plugins:enable': [{ id: string }, Plugin[]]; // the user agrees to all that it asks for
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
