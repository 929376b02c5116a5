import type { LucideIcon } from 'lucide-react';
import type { ComponentType } from 'react';
import type { Service } from '../backend/app';
import type { ChannelInfo, UserInfo } from '../backend/info';
import type { ClientNode, FlatChannel } from '../backend/tree';
import type { MenuEntries } from '../stores/menuLines';
import type { Server } from '../stores/servers';
import type { TextKey } from '../texts';

export interface WindowProps {
  params: URLSearchParams;
}
export type Windows = Record<
  string,
  (params: URLSearchParams) => Promise<{ default: ComponentType<WindowProps> }>
>;

// What the pages of the settings window are about, from the top down.
export const settingsGroups = ['program', 'sound', 'keys', 'own'] as const;

// A page of the settings window.
export interface SettingsPage {
  name: string;
  group: (typeof settingsGroups)[number];
  title: TextKey;
  Icon: LucideIcon;
  needs?: Service; // without it the page is not there
  load: () => Promise<{ default: ComponentType }>;
}

// Where a feature can show something in the main window, and what it is given there.
export interface Places {
  aboveChat: { server: Server };
  voiceButton: { server: Server }; // beside the switches of microphone and sound
  voiceNote: { server: Server }; // above them, for what the user must not forget
  // In the panel that tells about what is selected in the tree.
  person: { server: Server; client: ClientNode; info: UserInfo | null | undefined };
  personButton: { server: Server; client: ClientNode };
  bot: { server: Server; client: ClientNode };
  channel: { server: Server; channel: FlatChannel; info: ChannelInfo | null | undefined };
}

export type Parts = { [Place in keyof Places]?: ComponentType<Places[Place]> };

// What a feature adds to the pages. It is there from the start in every window, so whatever is large is imported
// only when it is needed.
export interface Feature {
  // By the name in their route.
  windows?: Windows;
  settingsPages?: SettingsPage[];
  // Called whenever the menu opens. The first five belong to the right mouse button, the others to the menu bar.
  menus?: {
    people?: (server: Server, people: ClientNode[]) => MenuEntries; // one or several, never the user himself
    against?: (server: Server, people: ClientNode[]) => MenuEntries; // stands beside kicking them
    bot?: (server: Server, bot: ClientNode) => MenuEntries; // in place of the first two, which are about people
    channel?: (server: Server, channel: FlatChannel) => MenuEntries;
    server?: (server: Server) => MenuEntries;
    self?: (server: Server | null) => MenuEntries;
    administration?: (server: Server | null) => MenuEntries; // also in the menu of the server's row
    extras?: (server: Server | null) => MenuEntries;
    help?: (server: Server | null) => MenuEntries;
  };
  // Loaded with the first window that shows them. Whoever draws nothing takes no room.
  parts?: () => Promise<{ default: Parts }>;
  // What the user must know in another channel, also in one that they have chosen: what its people see of them.
  goesAlong?: (server: Server) => string[];
  // Called once, in the main window: for what only one page may do, since every window hears every event.
  start?: () => void;
}
