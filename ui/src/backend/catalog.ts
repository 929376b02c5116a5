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

// Fails with the kind 'plugin-replaces' when another plugin than this one, by its id, would have to make way. The new one
// waits for the answer to that question.
interface Replacing {
  replaces: string; // '' = none
}

declare module './channels' {
  interface Requests {
    'soundpack:list-available': [{ type?: CatalogItem['type'] }, CatalogItem[]];
    'soundpack:download': [Download & { name: string; imageUrl?: string }, { id: string }];
    'plugins:install': [{ path: string } & Replacing, unknown]; // a folder or a ZIP archive
    'plugins:install-from-url': [Download & Replacing, unknown];
    'plugins:install-asked': [{ question: string } & Partial<Replacing>, unknown]; // without `replaces`: do not
    'plugins:has-update': [Download, boolean]; // whether there is another archive than the installed one
    'theme:download': [Download & { name: string }, Theme];
  }
  interface Events {
    'soundpack:on-download-progress': { catalogId: string; progress: number; message?: string };
  }
}

// The program names its schemes as hosts; the browser knows them as schemes.
export const programAddress = (url: string) =>
  url.replace(/^http:\/\/(fnm-[a-z-]+)\.localhost\//, '$1://localhost/');
