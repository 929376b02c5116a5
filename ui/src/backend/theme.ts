export interface Theme {
  id: string;
  name: string;
  author?: string;
  version?: string;
  colorScheme?: 'light' | 'dark';
  catalogId?: string;
  mistake?: string; // why the theme's description cannot be read
}

export interface ActiveTheme {
  id: string; // '' = the program's own look
  css: string;
  persisted: boolean;
  name?: string;
  colorScheme?: 'light' | 'dark';
}

declare module './channels' {
  interface Requests {
    'theme:list': [null, Theme[]];
    'theme:get-active': [null, ActiveTheme];
    'theme:set-active': [{ id: string }, { ok: true; id: string }];
    'theme:delete': [{ id: string }, Ok];
    'theme:import': [null, Theme]; // asks the user for the file
    'theme:create-from-template': [string, { ok: true; path: string; id: string }];
    'theme:open-folder': [{ id?: string }, { ok: true; path: string }];
  }
  interface Events {
    'theme:on-active-changed': ActiveTheme;
  }
}
