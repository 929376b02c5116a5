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

// The groups of pages in the settings window, from top to bottom.
export const settingsGroups = ['program', 'sound', 'keys', 'own'] as const;

// A page of the settings window.
export interface SettingsPage {
  name: string;
  group: (typeof settingsGroups)[number];
  title: TextKey;
  Icon: LucideIcon;
  needs?: Service; // without this service the page is not shown
  load: () => Promise<{ default: ComponentType }>;
}

// The places in the main window where a feature can show something, with the props that it gets there.
export interface Slots {
  aboveChat: { server: Server };
  voiceButton: { server: Server }; // beside the switches for the microphone and the sound
  voiceNote: { server: Server }; // above the microphone switch: important notes
  // The places below are in the info panel, which shows the selected person, bot or channel.
  person: { server: Server; client: ClientNode; info: UserInfo | null | undefined };
  personButton: { server: Server; client: ClientNode };
  bot: { server: Server; client: ClientNode };
  channel: { server: Server; channel: FlatChannel; info: ChannelInfo | null | undefined };
}

export type Parts = { [Place in keyof Slots]?: ComponentType<Slots[Place]> };

// What a feature adds to the pages. Every window loads this object at its start, so a feature imports large
// parts only when they are needed.
export interface Feature {
  // The feature's windows. The keys are the windows' names in routes.
  windows?: Windows;
  settingsPages?: SettingsPage[];
  // Entries for menus, requested each time a menu opens. The first five are for context menus, the others for
  // the menu bar.
  menus?: {
    people?: (server: Server, people: ClientNode[]) => MenuEntries; // one or more people, never the user
    // Menu entries for measures against `people`, such as a ban. They are shown next to "Kick".
    against?: (server: Server, people: ClientNode[]) => MenuEntries;
    // Menu entries for a music bot. The menu of a bot has no entries from `people` and `against`.
    bot?: (server: Server, bot: ClientNode) => MenuEntries;
    channel?: (server: Server, channel: FlatChannel) => MenuEntries;
    server?: (server: Server) => MenuEntries;
    self?: (server: Server | null) => MenuEntries;
    // Menu entries for administration. They are in the menu bar, and also in the context menu of the server
    // in the channel tree.
    administration?: (server: Server | null) => MenuEntries;
    extras?: (server: Server | null) => MenuEntries;
    help?: (server: Server | null) => MenuEntries;
  };
  // Components for the main window, loaded with the first window that shows them. A component that draws
  // nothing takes no space.
  parts?: () => Promise<{ default: Parts }>;
  // Returns warnings for a user who has just entered another channel. They tell what the people in that
  // channel can now see, such as the user's shared screen.
  goesAlong?: (server: Server) => string[];
  // Called once, in the main window. Every window receives every event, so work that must not happen twice
  // belongs here.
  start?: () => void;
}
