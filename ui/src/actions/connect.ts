import { errorKind, errorText, request, send } from '../backend/backend';
import type { Bookmark } from '../backend/bookmarks';
import {
  type ConnectionSummary,
  type ConnectPayload,
  type FavoriteTried,
  hasEnded,
  type ServerKeyChange,
} from '../backend/connection';
import { trackWaiting } from '../stores/asked';
import { openDialog, run, showNotice, wayOut } from '../stores/dialogs';
import { dismissOnceBack } from '../stores/dismissOnceBack';
import { correctFavorites } from '../stores/bookmarks';
import { cleanAddress, isSameServer } from '../stores/serverAddress';
import { connections, serverById } from '../stores/servers';
import { changeSettings, settings } from '../stores/settings';
import { t } from '../texts';
import { askAboutLink, payloadOf, readLink } from './connectLink';
import { confirmLeaving } from './leaving';

// Finds the tab in which an earlier attempt to connect to this address has failed.
async function failedAt(wanted: string): Promise<ConnectionSummary | undefined> {
  const { connections } = await request('connection:list');
  return connections.find(({ address, state }) => isSameServer(address, wanted) && hasEnded(state));
}

export async function closeFailed(address: string): Promise<void> {
  const failed = await failedAt(address);
  if (failed && !failed.wasThere) await request('connection:disconnect', { connectionId: failed.id });
}

// Throws an error if the identity was deleted. Otherwise the backend would connect with the active identity.
async function expectIdentity(wanted?: string): Promise<void> {
  if (!wanted) return;
  const identities = await request('identity:list');
  if (identities.every(({ id }) => id !== wanted))
    throw Object.assign(new Error(t('failure.identityMissing')), { kind: 'identity-gone' });
}

// Returns the active tab. If the user connects without opening a new tab, the new server replaces the one in
// this tab.
export async function inFront(): Promise<ConnectionSummary | undefined> {
  const { activeConnectionId, connections } = await request('connection:list');
  return connections.find(({ id }) => id === activeConnectionId);
}

// Whether the tab still exists and still belongs to the server with this address. The user may have connected
// to another server in this tab.
export async function isStillThere({ id, address }: ConnectionSummary): Promise<boolean> {
  const { connections } = await request('connection:list');
  return connections.some((each) => each.id === id && each.address === address);
}

// Asks the user before a new connection replaces the server of the active tab. They may change to another tab
// while the dialog is open. So the old tab is activated again before the program connects.
async function confirmLeavingServer(payload: ConnectPayload): Promise<ConnectPayload> {
  const before = await inFront();
  if (!before || isSameServer(before.address, payload.address)) return payload;
  if (!(await confirmLeaving(before))) throw Object.assign(new Error(), { kind: 'given-up' });
  if (!(await isStillThere(before))) return { ...payload, newTab: true };
  await request('connection:set-active', { connectionId: before.id });
  return payload;
}

// Tries to connect once. If an earlier attempt at the same address has failed, its tab is reused.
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
  // Only the main window shows servers. So if the user has connected from another window, the main window
  // gets the focus. If they are doing something else by now, the main window is only highlighted.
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
    // `firstStartDone` tells the welcome page that the user is no longer new. The connect form sets it, too.
    // But users who first connect by a link do not use that form.
    firstStartDone: true,
  });
}

// Connects to a server. If the user has never chosen a nickname, a dialog asks for one first. Otherwise other
// people would see the program's default nickname.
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

// Connects without a dialog for the nickname. The user is only asked for what the connection needs, such as
// the server's password.
export async function connectUnasked(payload: ConnectPayload): Promise<void> {
  const isAwaited = trackWaiting();
  const named = payload.reconnect
    ? payload
    : { newTab: true, ...payload, nickname: payload.nickname || settings.get().nickname || undefined };
  await tryToConnect(named).catch((error: unknown) => askAfterFailure(named, error, !isAwaited()));
}

async function askAfterFailure(payload: ConnectPayload, error: unknown, isUnasked: boolean): Promise<void> {
  // The user already knows about two kinds of errors. 'server-key': the server has a new key, and
  // `askAboutServerKey` shows a dialog about it. 'given-up': the user has cancelled the attempt.
  if (['server-key', 'given-up'].includes(errorKind(error))) return;
  if (errorKind(error) === 'identity-gone') return askForOtherIdentity(payload, isUnasked);
  if (errorKind(error) !== 'password') throw error;
  // The server has refused a password. If the user has clicked "Connect again", only the backend knows this
  // password, and only until the next attempt. So the page requests it now. It needs the password to find the
  // favourites that contain it, and to correct them.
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
          // Connects with the same identity as before: the user may have activated another one while the
          // dialog was open.
          const reconnect = (await failedAt(payload.address))?.id;
          await tryToConnect({ reconnect, ...payload, password });
          // Favourites with another password than the refused one stay as they are.
          const isOld = (favorite: Bookmark) => !favorite.password || favorite.password === refused;
          run(correctFavorites(payload.address, isOld, { password }));
        },
      },
    ],
  });
}

async function askForOtherIdentity(payload: ConnectPayload, isUnasked: boolean): Promise<void> {
  const { id: identityId, name: identity } = await request('identity:get-active');
  openDialog({
    title: t('connect.identityGone', { name: payload.label || payload.address, identity }),
    isUnasked,
    buttons: [
      // Without a `kind`, this button is not the default one. So Enter does not connect with another identity
      // by mistake.
      { label: t('connect.connect'), run: () => connectAs(payload, identityId) },
      { label: t('common.cancel'), kind: 'primary' },
    ],
  });
}

// Connects with another identity, because the chosen one was deleted. Also stores the new identity in the
// server's favourites that had the deleted one. Otherwise the program would ask the user each time.
async function connectAs(payload: ConnectPayload, identityId: string): Promise<void> {
  await connectUnasked({ ...payload, identityId });
  if (!payload.identityId) return;
  const isOld = (favorite: Bookmark) => favorite.identityId === payload.identityId;
  await correctFavorites(payload.address, isOld, { identityId });
}

// Connects to a favourite. If the user is already connected to this server with the favourite's nickname,
// identity and channel, their tab is activated instead.
export async function connectFavorite(favorite: ConnectPayload): Promise<void> {
  const { connections } = await request('connection:list');
  for (const { id: connectionId, address, state } of connections) {
    if (!isSameServer(address, favorite.address) || hasEnded(state)) continue;
    const login = await request('connection:get-login', { connectionId });
    const isSame = (key: 'nickname' | 'defaultChannel') => !favorite[key] || favorite[key] === login?.[key];
    if ((favorite.identityId || '') !== (login?.identityId || '')) continue;
    // `cameAs` is the nickname with which the user connected. They may have changed it since.
    if (!isSame('nickname') && favorite.nickname !== login?.cameAs) continue;
    if (!isSame('defaultChannel')) continue;
    await request('connection:set-active', { connectionId });
    if (window.kq.label !== 'main') send('app:focus-main-window');
    return;
  }
  await connect({ ...favorite, keepsActiveIdentity: true });
}

// The backend connects to some favourites when the program starts, before a page can open dialogs. If such an
// attempt has failed, this function asks for the missing password or identity, or shows the error.
export async function followFavorite({ favorite, failure }: FavoriteTried): Promise<void> {
  if (!failure) return rememberAddress(favorite);
  const error = Object.assign(new Error(), failure);
  try {
    await askAfterFailure({ newTab: true, ...favorite }, error, true);
  } catch {
    // The notice begins with the favourite's name, because several favourites may have failed to connect.
    const text = `${favorite.label || favorite.address}: ${errorText(error)}`;
    const notice = showNotice(text, true, wayOut(error));
    // The favourite's tab keeps trying to connect. Another tab may be connected to the same server already.
    const tab = connections
      .get()
      .list.find(({ address, state }) => isSameServer(address, favorite.address) && state !== 'connected');
    const server = tab && serverById(tab.id);
    if (server) dismissOnceBack(server, notice);
  }
}

// Connects a disconnected tab again, with the same nickname and passwords.
export function reconnect({ id, address }: { id: string; address: string }): void {
  run(connect({ address, reconnect: id }));
}

// A known server has another key than before, so another computer may be impersonating it. The backend has
// not sent that computer any data about the user yet.
export function askAboutServerKey(change: ServerKeyChange): void {
  const { connectionId, address, serverName, key, fingerprint } = change;
  openDialog({
    title: t('serverKey.title', { name: serverName }),
    text: t('serverKey.text', { address, fingerprint }),
    isUnasked: true,
    isSecurityQuestion: true,
    buttons: [
      // Without a `kind`, this button is not the default one. So Enter does not accept the server's new key
      // by mistake.
      {
        label: t('serverKey.connect'),
        run: () => connect({ address, reconnect: connectionId, serverKey: key }),
      },
      { label: t('serverKey.stay'), kind: 'primary' },
    ],
  });
}

// Lets the user correct a mistyped address. The new connection uses the same tab.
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

// Disconnects from a server. `click` is the click on the button. The second click of a double click is
// ignored, because the next server's button may already be under the pointer.
export function disconnect(connectionId: string, click?: { detail: number }): void {
  if (!click || click.detail < 2) run(leave(connectionId));
}

// Disconnects from a server. If the user would lose something, such as an unsent message, a dialog asks them
// first. Returns false if they cancel. `isDoubtful`: the user may have disconnected by mistake, so the dialog
// always asks.
export async function leave(connectionId: string, isDoubtful = false): Promise<boolean> {
  const tab = connections.get().list.find(({ id }) => id === connectionId);
  if (!tab || !(await confirmLeaving(tab, isDoubtful))) return false;
  await request('connection:disconnect', { connectionId });
  return true;
}

export async function disconnectAll(): Promise<void> {
  if (await confirmLeaving()) await request('connection:disconnect-all');
}
