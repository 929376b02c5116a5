import { errorKind, errorText, request, send } from '../backend/backend';
import {
  type ConnectionSummary,
  type ConnectPayload,
  type FavoriteTried,
  hasEnded,
  type ServerKeyChange,
} from '../backend/connection';
import { trackWaiting } from '../stores/asked';
import { openDialog, run, showNotice, wayOut } from '../stores/dialogs';
import { bookmarks } from '../stores/bookmarks';
import { cleanAddress, isSameServer } from '../stores/serverAddress';
import { connections } from '../stores/servers';
import { changeSettings, settings } from '../stores/settings';
import { t } from '../texts';
import { askAboutLink, payloadOf, readLink } from './connectLink';
import { mayLeave } from './leaving';

// The tab that is left of a failed attempt at this address.
async function failedAt(wanted: string): Promise<ConnectionSummary | undefined> {
  const { connections } = await request('connection:list');
  return connections.find(({ address, state }) => isSameServer(address, wanted) && hasEnded(state));
}

export async function closeFailed(address: string): Promise<void> {
  const failed = await failedAt(address);
  if (failed && !failed.wasThere) await request('connection:disconnect', { connectionId: failed.id });
}

// Fails if the identity no longer exists: the server would know the user by the active one instead.
async function expectIdentity(wanted?: string): Promise<void> {
  if (!wanted) return;
  const identities = await request('identity:list');
  if (identities.every(({ id }) => id !== wanted))
    throw Object.assign(new Error(t('failure.identityMissing')), { kind: 'identity-gone' });
}

// The server of the active tab. The user leaves it when they connect to another server without a new tab.
export async function inFront(): Promise<ConnectionSummary | undefined> {
  const { activeConnectionId, connections } = await request('connection:list');
  return connections.find(({ id }) => id === activeConnectionId);
}

// Whether the tab is still on this server, and not on another one by now.
export async function isStillThere({ id, address }: ConnectionSummary): Promise<boolean> {
  const { connections } = await request('connection:list');
  return connections.some((each) => each.id === id && each.address === address);
}

// Asks the user before they leave the server of the active tab. They may look at other tabs before they
// answer, so this tab is activated again.
async function confirmLeavingServer(payload: ConnectPayload): Promise<ConnectPayload> {
  const before = await inFront();
  if (!before || isSameServer(before.address, payload.address)) return payload;
  if (!(await mayLeave(before))) throw Object.assign(new Error(), { kind: 'given-up' });
  if (!(await isStillThere(before))) return { ...payload, newTab: true };
  await request('connection:set-active', { connectionId: before.id });
  return payload;
}

// Tries to connect once. If an earlier attempt at the same address has left its tab, this attempt uses that
// tab.
export async function tryToConnect(payload: ConnectPayload): Promise<void> {
  const isAwaited = trackWaiting();
  await expectIdentity(payload.identityId);
  const failed = await failedAt(payload.address);
  if (failed && !payload.reconnect) await request('connection:set-active', { connectionId: failed.id });
  const takesPlace = !failed && !payload.newTab && !payload.reconnect;
  const wish = takesPlace ? await confirmLeavingServer(payload) : payload;
  await request('connection:connect', failed ? { ...payload, newTab: false } : wish);
  // The address is stored only after the request has succeeded: a mistyped address should not be proposed the
  // next time.
  rememberAddress(payload);
  // The user wants to see the server, and not the window from which they have connected.
  if (window.kq.label !== 'main') send(isAwaited() ? 'app:focus-main-window' : 'app:call-to-main-window');
}

function rememberAddress({ address, useForumIdentity }: ConnectPayload): void {
  const { lastAddresses: before, accountShownAt } = settings.get();
  const lastAddresses = [address, ...before.filter((each) => !isSameServer(each, address))].slice(0, 5);
  const isShownAt = (each: string) =>
    (each === address ? useForumIdentity : undefined) ??
    accountShownAt.some((known) => isSameServer(known, each));
  changeSettings({
    lastAddresses,
    accountShownAt: lastAddresses.filter(isShownAt),
    firstStartDone: true, // the first connection may come from a link
  });
}

// Connects. A user who has never chosen a nickname is asked for one: otherwise the others would see the
// program's own.
export async function connect(payload: ConnectPayload): Promise<void> {
  if (payload.reconnect || payload.nickname || settings.get().nickname) return connectUnasked(payload);
  openDialog({
    title: payload.label || payload.address,
    input: { label: t('connect.nickname'), required: true, maxLength: 30 },
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('connect.connect'),
        kind: 'primary',
        run: (input) => {
          const nickname = input.trim();
          changeSettings({ nickname, firstStartDone: true });
          return connectUnasked({ ...payload, nickname });
        },
      },
    ],
  });
}

// Connects without asking the user for anything but the password, if the server wants one.
export async function connectUnasked(payload: ConnectPayload): Promise<void> {
  const isAwaited = trackWaiting();
  const named = payload.reconnect
    ? payload
    : { newTab: true, ...payload, nickname: payload.nickname || settings.get().nickname || undefined };
  await tryToConnect(named).catch((error: unknown) => askAfterFailure(named, error, !isAwaited()));
}

async function askAfterFailure(payload: ConnectPayload, error: unknown, isUnasked: boolean): Promise<void> {
  // The user knows about these two errors: `askAboutServerKey` asks them, or they have given up the attempt
  // themselves.
  if (['server-key', 'given-up'].includes(errorKind(error))) return;
  if (errorKind(error) === 'identity-gone') return askForOtherIdentity(payload, isUnasked);
  if (errorKind(error) !== 'password') throw error;
  // After "Connect again" only the backend knows the refused password, and only until the next attempt.
  const { reconnect: connectionId } = payload;
  const login = connectionId ? await request('connection:get-login', { connectionId }) : null;
  const refused = payload.password || login?.password;
  openDialog({
    title: t('serverPassword.title', { name: payload.label || payload.address }),
    text: payload.password ? errorText(error) : undefined,
    input: { label: t('connect.password'), type: 'password', required: true },
    isUnasked,
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('connect.connect'),
        kind: 'primary',
        run: async (password) => {
          // Goes on with the same login: the user may have activated another identity since the question came
          // up.
          const reconnect = (await failedAt(payload.address))?.id;
          await tryToConnect({ reconnect, ...payload, password });
          run(updateFavorites(payload.address, refused, password));
        },
      },
    ],
  });
}

// Stores the new password in the favourites that have none or the refused one. Otherwise the user would be
// asked for it each time they choose the favourite.
async function updateFavorites(
  address: string,
  refused: string | undefined,
  password: string,
): Promise<void> {
  for (const favorite of await request('bookmarks:list'))
    if (isSameServer(favorite.address, address) && (!favorite.password || favorite.password === refused))
      bookmarks.set(await request('bookmarks:save', { ...favorite, password }));
}

async function askForOtherIdentity(payload: ConnectPayload, isUnasked: boolean): Promise<void> {
  const { id: identityId, name: identity } = await request('identity:get-active');
  openDialog({
    title: t('connect.identityGone', { name: payload.label || payload.address, identity }),
    isUnasked,
    buttons: [
      // This button has no `kind`, so that Enter does not press it.
      { label: t('connect.connect'), run: () => connectAs(payload, identityId) },
      { label: t('common.cancel'), kind: 'primary' },
    ],
  });
}

// Connects with another identity and stores it in the favourites for this server. Otherwise the question
// would come each time.
async function connectAs(payload: ConnectPayload, identityId: string): Promise<void> {
  await connectUnasked({ ...payload, identityId });
  if (!payload.identityId) return;
  for (const favorite of await request('bookmarks:list'))
    if (favorite.identityId === payload.identityId && isSameServer(favorite.address, payload.address))
      bookmarks.set(await request('bookmarks:save', { ...favorite, identityId }));
}

// If the user is already on the favourite's server, its tab comes to the front, instead of a second login.
// Another name, identity or channel on the same server counts as another login.
export async function connectFavorite(favorite: ConnectPayload): Promise<void> {
  const { connections } = await request('connection:list');
  for (const { id: connectionId, address, state } of connections) {
    if (!isSameServer(address, favorite.address) || hasEnded(state)) continue;
    const login = await request('connection:get-login', { connectionId });
    const isSame = (key: 'nickname' | 'defaultChannel') => !favorite[key] || favorite[key] === login?.[key];
    if ((favorite.identityId || '') !== (login?.identityId || '')) continue;
    // `cameAs` is the name at the login: the user may have changed it since.
    if (!isSame('nickname') && favorite.nickname !== login?.cameAs) continue;
    if (!isSame('defaultChannel')) continue;
    await request('connection:set-active', { connectionId });
    if (window.kq.label !== 'main') send('app:focus-main-window');
    return;
  }
  await connect({ ...favorite, keepsActiveIdentity: true });
}

// The backend has tried to connect to a favourite at the start, before there was a page that could ask the
// user. If that has failed, this asks now or shows the error.
export async function followFavorite({ favorite, failure }: FavoriteTried): Promise<void> {
  if (!failure) return rememberAddress(favorite);
  const error = Object.assign(new Error(), failure);
  try {
    await askAfterFailure({ newTab: true, ...favorite }, error, true);
  } catch {
    // Names the favourite, because several may have failed.
    showNotice(`${favorite.label || favorite.address}: ${errorText(error)}`, true, wayOut(error));
  }
}

// Connects again, with the same name and passwords as before.
export function reconnect({ id, address }: { id: string; address: string }): void {
  run(connect({ address, reconnect: id }));
}

// The key of a server that the user knows has changed, so another computer may pose as it. The backend has
// told that computer nothing about the user yet.
export function askAboutServerKey(change: ServerKeyChange): void {
  const { connectionId, address, serverName, key, fingerprint } = change;
  openDialog({
    title: t('serverKey.title', { name: serverName }),
    text: t('serverKey.text', { address, fingerprint }),
    isUnasked: true,
    isSecurityQuestion: true,
    buttons: [
      // This button has no `kind`, so that Enter does not press it.
      {
        label: t('serverKey.connect'),
        run: () => connect({ address, reconnect: connectionId, serverKey: key }),
      },
      { label: t('serverKey.stay'), kind: 'primary' },
    ],
  });
}

// For users who have mistyped an address: the new connection takes the same tab.
export function askAddress({ id, address: before }: { id: string; address: string }): void {
  openDialog({
    title: t('connection.changeAddress'),
    input: { label: t('connect.address'), initial: before, required: true },
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('connect.connect'),
        kind: 'primary',
        run: async (address) => {
          const link = await readLink(address);
          const follow = async (payload: ConnectPayload) => {
            await request('connection:set-active', { connectionId: id });
            await connect({ ...payload, newTab: false });
          };
          if (link) askAboutLink(link, false, () => run(follow(payloadOf(link))));
          else await follow({ address: cleanAddress(address) });
        },
      },
    ],
  });
}

// `click` is the click on the button. The next server then moves to the place of this one, and the second
// half of a double click must not disconnect the next server, too.
export function disconnect(connectionId: string, click?: { detail: number }): void {
  if (!click || click.detail < 2) run(leave(connectionId));
}

// Returns whether the user has left the server. `isDoubtful`: they may have meant something else, so they are
// asked in any case.
export async function leave(connectionId: string, isDoubtful = false): Promise<boolean> {
  const tab = connections.get().list.find(({ id }) => id === connectionId);
  if (!tab || !(await mayLeave(tab, isDoubtful))) return false;
  await request('connection:disconnect', { connectionId });
  return true;
}

export async function disconnectAll(): Promise<void> {
  if (await mayLeave()) await request('connection:disconnect-all');
}
