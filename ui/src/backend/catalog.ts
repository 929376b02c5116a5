import type { Theme } from './theme';

export interface CatalogItem {
  catalogId: string;
  type: 'theme' | 'soundpack' | 'plugin';
  name: string;
  downloadUrl: string;
  sizeBytes: number; // 0 = unknown
  imageUrl?: string;
}

interface Download {
  catalogId: string;
  downloadUrl: string;
}

// If installing would replace another plugin than the one with the id `replaces`, it fails with the kind
// 'plugin-replaces'. The new plugin waits until `plugins:install-asked` has the user's answer.
interface Replacing {
  replaces: string; // '' = none
}

declare module './channels' {
  interface Requests {
    'soundpack:list-available': [{ type?: CatalogItem['type'] }, CatalogItem[]];
    'soundpack:download': [Download & { name: string; imageUrl?: string }, { id: string }];
    'plugins:install': [{ path: string } & Replacing, unknown]; // a folder or a ZIP archive
    'plugins:install-from-url': [Download & Replacing, unknown];
    // The user's answer. Without `replaces` the plugin is not installed.
    'plugins:install-asked': [{ question: string } & Partial<Replacing>, unknown];
    'plugins:has-update': [Download, boolean]; // whether there is another archive than the installed one
    'theme:download': [Download & { name: string }, Theme];
  }
  interface Events {
    'soundpack:on-download-progress': { catalogId: string; progress: number; message?: string };
  }
}

// The backend writes the program's own URL schemes as host names, but the browser only knows them as schemes.
export const programAddress = (url: string) =>
  url.replace(/^http:\/\/(fnm-[a-z-]+)\.localhost\//, '$1://localhost/');
