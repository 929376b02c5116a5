import { onEvent, quietly, request } from '../backend/backend';
import type { Catalog } from '../backend/permissions';
import { Store, useStore } from './store';
import { type Server, serverById } from './servers';

// What the user may do on each connection. The pages only use this to hide what the server would refuse: the
// server decides.

export type May = (...anyOf: string[]) => boolean;

const everything: May = () => true;
const pause = 200; // ms; collects changes, since the server sends each permission in its own message
// Milliseconds. If the user's permissions change within this time after they have entered a channel, the new
// channel is the reason. If they change later, somebody has changed the user's groups.
const afterMove = 2_000;

export type PowerOf = (permission: string) => number;
const unlimited: PowerOf = () => Infinity;

const powerBy =
  (values: Record<string, number>, known: ReadonlySet<string>): PowerOf =>
  (name) =>
    !known.has(name) || values[name] === -1 ? Infinity : (values[name] ?? 0);

// Returns a function that tells whether the user has one of the permissions in `anyOf`. Permissions that the
// server does not know are ignored. If it knows none of them, the action is allowed.
const mayBy =
  (values: Record<string, number>, known: ReadonlySet<string>): May =>
  (...anyOf) => {
    const asked = anyOf.filter((name) => known.has(name));
    return asked.length === 0 || asked.some((name) => (values[name] ?? 0) > 0 || values[name] === -1);
  };

class Own {
  readonly may = new Store<May>(everything);
  powerOf = unlimited;
  catalog: Catalog | null = null;
  // The user's permissions and channel group at their last visit to each channel, by channel id.
  private inChannels = new Map<string, { may: May; group?: number }>();
  private channel = '';
  private followed = new WeakSet<Server>(); // a weak set, so that the data of a closed tab is freed
  private movedAt = -Infinity;
  private reading = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  constructor(private connectionId: string) {}

  // Whether the user had one of these permissions in any other channel when they last visited it. Deleted
  // channels do not count. Channels where the user had another channel group do not count either, because the
  // permission may have come from that group.
  mayElsewhere: May = (...anyOf) => {
    const tree = serverById(this.connectionId)?.tree;
    return [...this.inChannels].some(
      ([channel, { may, group }]) =>
        channel !== this.channel &&
        group === tree?.self.get()?.meta.channelGroup &&
        tree?.get(channel) !== undefined &&
        may(...anyOf),
    );
  };

  readSoon(): void {
    this.timer ??= setTimeout(() => quietly(this.read()), pause);
  }

  // Deletes the permissions after a disconnect. The tab may connect to another server next.
  follow(state: string): void {
    if (state !== 'connected') {
      this.reading++;
      this.catalog = null;
      this.powerOf = unlimited;
      this.inChannels.clear();
      this.may.set(everything);
    } else if (this.may.get() === everything) {
      // Some servers send the user's permissions before the login is complete. So the permissions are loaded
      // after the login, too.
      this.readSoon();
    }
  }

  async read(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    const reading = ++this.reading;
    const of = { connectionId: this.connectionId };
    const own = await request('permissions:get-own', of);
    if (!own?.known || reading !== this.reading) return;
    const catalog = await request('permissions:get-catalog', of);
    if (reading !== this.reading) return;
    this.catalog = catalog;
    const names = new Set(catalog.permissions.map(({ name }) => name));
    this.powerOf = powerBy(own.values, names);
    this.followMoves();
    const may = mayBy(own.values, names);
    // The user's permissions have changed. If the user has not just entered a channel, somebody has changed
    // their groups. Then their permissions in other channels may also be different, so the stored ones are
    // deleted.
    if (performance.now() - this.movedAt > afterMove) this.inChannels.clear();
    const group = serverById(this.connectionId)?.tree.self.get()?.meta.channelGroup;
    this.inChannels.set(this.channel, { may, group });
    this.may.set(may);
  }

  private followMoves(): void {
    const server = serverById(this.connectionId);
    if (!server || this.followed.has(server)) return;
    this.followed.add(server);
    const { self } = server.tree;
    const look = () => {
      const channel = self.get()?.parentId ?? '';
      if (channel === this.channel) return;
      if (this.channel && channel) this.movedAt = performance.now();
      this.channel = channel;
    };
    look();
    self.subscribe(look);
  }
}

const owns = new Map<string, Own>();

function ownOf(connectionId: string): Own {
  if (owns.size === 0) {
    onEvent('permissions:on-own-changed', (event) => owns.get(event.connectionId)?.readSoon());
    onEvent('connection:on-state-changed', (event) => owns.get(event.connectionId)?.follow(event.state));
  }
  let own = owns.get(connectionId);
  if (!own) {
    owns.set(connectionId, (own = new Own(connectionId)));
    quietly(own.read());
  }
  return own;
}

// Whether the user has one of these permissions on this connection. Until they are known, the answer is yes.
export const may = (connectionId: string, ...anyOf: string[]): boolean =>
  ownOf(connectionId).may.get()(...anyOf);

// Whether the user has one of these permissions in another channel of the connection. Only channels that the
// user has already visited count.
export const mayElsewhere = (connectionId: string, ...anyOf: string[]): boolean =>
  ownOf(connectionId).mayElsewhere(...anyOf);

// The present value of a permission that is a power, such as the power to kick. This function does not tell a
// component when the value changes. Components that call `useMay()` are rendered again after a change.
export const powerOf = (connectionId: string, permission: string): number =>
  ownOf(connectionId).powerOf(permission);

// The list of all permissions that exist on the server. null = not loaded yet.
export const catalogOf = (connectionId: string): Catalog | null => ownOf(connectionId).catalog;

export const useMay = (connectionId: string): May => useStore(ownOf(connectionId).may);

// The permissions for each action. The user needs only one of them.
export const permissionsFor = {
  changePermissions: ['i_permission_modify_power', 'b_permission_modify_power_ignore'],
  changeMembers: ['i_group_member_add_power', 'i_group_member_remove_power'],
  editServer: [
    'name',
    'password',
    'maxclients',
    'welcomemessage',
    'host',
    'default_groups',
    'other_settings',
  ].map((part) => `b_virtualserver_modify_${part}`),
  createChannel: ['permanent', 'semi_permanent', 'temporary'].map((kind) => `b_channel_create_${kind}`),
  deleteChannel: ['permanent', 'semi_permanent', 'temporary'].map((kind) => `b_channel_delete_${kind}`),
};
