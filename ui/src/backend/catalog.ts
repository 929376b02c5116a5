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

// A new plugin replaces an installed one with the same id, but only if the user agrees. `replaces` is the id
// of the plugin that the user has agreed to replace. If the new plugin would replace another one, the request
// fails with the kind 'plugin-replaces'. The page then asks the user, and sends the answer with
// `plugins:install-asked`.
interface Replacing {
  replaces: string; // '' = none
}

declare module './channels' {
  interface Requests {
    'soundpack:list-available': [{ type?: CatalogItem['type'] }, CatalogItem[]];
    'soundpack:download': [Download & { name: string; imageUrl?: string }, { id: string }];
    'plugins:install': [{ path: string } & Replacing, unknown]; // a folder or a ZIP archive
    'plugins:install-from-url': [Download & Replacing, unknown];
    // The user's answer to 'plugin-replaces'. Without `replaces` the new plugin is not installed.
    'plugins:install-asked': [{ question: string } & Partial<Replacing>, unknown];
    'plugins:has-update': [Download, boolean]; // whether the catalog's archive differs from the installed one
    'theme:download': [Download & { name: string }, Theme];
  }
  interface Events {
    'soundpack:on-download-progress': { catalogId: string; progress: number; message?: string };
  }
}

// Converts an address from the backend for the browser. For example, "http://fnm-catalog-img.localhost/a.png"
// becomes "fnm-catalog-img://localhost/a.png".
export const programAddress = (url: string) =>
  url.replace(/^http:\/\/(fnm-[a-z-]+)\.localhost\//, '$1://localhost/');
