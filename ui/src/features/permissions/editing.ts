import type { Server } from '../../stores/servers';
import type { Store } from '../../stores/store';
import type { Section } from './catalog';
import type { Person } from './peopleSearch';
import type { Values } from './values';

export const pageNames = ['server-group', 'channel-group', 'channel', 'client'] as const;
export type PageName = (typeof pageNames)[number];

// The state that all pages of the permission editor share.
export interface Editing {
  server: Server;
  sections: Section[];
  params: URLSearchParams; // the route's parameters: which group, channel or person to show first
  filter: Store<{ search: string; onlySet: boolean }>;
  person: Store<(Person & { clientDatabaseId: number }) | null>;
  pages: Record<PageName, Values>; // each page remembers what it shows while another page is open
  open: (page: PageName) => void;
}
