export interface NewsEntry {
  id: string;
  text: string;
  action: 'none' | 'open-external' | 'open-updater';
  url?: string;
}

declare module '../../backend/channels' {
  interface Requests {
    'app:refresh-status-news': [{ lang: string }, NewsEntry[]];
  }
}
