import { request } from '../backend/backend';
import type { ClientNode } from '../backend/tree';
import { oneByOne } from './oneByOne';
import { clientIdOf, currentLogins } from './people';
import { openDialog, run } from '../stores/dialogs';
import { noteTalkWanted } from '../stores/letTalk';
import { may } from '../stores/rights';
import { connections, onServer, type Server } from '../stores/servers';
import { changeSettings, settings } from '../stores/settings';
import { voice } from '../stores/voice';
import { t } from '../texts';
import type { MenuEntries } from '../stores/menuLines';

// Actions for the user's own state, such as "away", and for the right to talk: asking for it, and giving it
// to others.

const tabsAway = () => connections.get().list.filter(({ away }) => away);

export function askAway(server: Server): void {
  const goAway = (alltabs: boolean) => async (message: string) => {
    await request('connection:set-away', { ...onServer(server), away: true, message, alltabs });
    changeSettings({ awayEverywhere: alltabs });
  };
  const isOnlyOne = connections.get().list.length < 2;
  // If the microphone is open on another server, "away on this server" is not enough: people on the other
  // server would still hear everything in the user's room. So "away on all servers" is then the main button
  // of the dialog.
  const isHeardElsewhere = !isOnlyOne && voice.get()?.micElsewhereActive === true;
  const kind = (isMain: boolean) => (isMain ? ('primary' as const) : undefined);
  openDialog({
    title: t('away.title'),
    text: t('away.text'),
    input: { label: t('away.message'), maxLength: 80 },
    buttons: [
      { label: t('common.cancel') },
      ...(isOnlyOne
        ? []
        : [{ label: t('away.everywhere'), kind: kind(isHeardElsewhere), run: goAway(true) }]),
      { label: t(isOnlyOne ? 'away.go' : 'away.here'), kind: kind(!isHeardElsewhere), run: goAway(false) },
    ],
  });
}

export const comeBack = (server: Server, alltabs = settings.get().awayEverywhere): void =>
  run(request('connection:set-away', { connectionId: server.id, away: false, alltabs }));

function askTalkPower(server: Server): void {
  openDialog({
    title: t('talkPower.title'),
    input: { label: t('talkPower.message'), maxLength: 50 },
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('talkPower.ask'),
        kind: 'primary',
        run: (message) =>
          request('connection:request-talk-power', { ...onServer(server), enabled: true, message }),
      },
    ],
  });
}

const takeBackRequest = (server: Server): void =>
  run(request('connection:request-talk-power', { connectionId: server.id, enabled: false }));

// Whether a person may not talk in their channel, or has asked for permission to talk.
export const wantsVoice = ({ flags, meta }: ClientNode): boolean =>
  !meta.canTalk || flags.includes('talk-request');

export function letTalk(server: Server, people: ClientNode[], enabled: boolean): void {
  if (enabled && people.some(({ flags }) => flags.includes('self'))) noteTalkWanted(server);
  const before = currentLogins(server);
  const letAll = oneByOne(
    people,
    ({ meta }) => meta.nickname,
    async (person) =>
      request('connection:set-client-talker', {
        ...onServer(server),
        clientId: clientIdOf(server, person, before),
        enabled,
      }),
  );
  run(letAll());
}

// Menu lines for users who may not talk in their channel.
export function talkEntries(server: Server, self: ClientNode): { label: string; run: () => void }[] {
  if (self.flags.includes('talk-request'))
    return [{ label: t('talkPower.takeBack'), run: () => takeBackRequest(server) }];
  const letMe = { label: t('talkPower.letMe'), run: () => letTalk(server, [self], true) };
  const ask = { label: t('talkPower.menu'), run: () => askTalkPower(server) };
  // Some servers do not tell who may give the right to talk. So the user can always ask for it.
  return may(server.id, 'b_client_set_talker') ? [letMe, ask] : [ask];
}

export function ownEntries(server: Server | null): MenuEntries {
  const self = server?.tree.self.get();
  if (!server || !self) return [];
  const away = tabsAway();
  const isAway = away.some(({ id }) => id === server.id);
  const isCommander = self.flags.includes('channel-commander');
  // Users who have gone away on all servers at once also come back on all at once.
  const isEverywhere = isAway && away.length > 1 && settings.get().awayEverywhere;
  const awayHere = isAway
    ? { label: t('away.menu'), checked: true, run: () => comeBack(server) }
    : { label: t('away.menu'), run: () => askAway(server) };
  return [
    '-',
    ...(isEverywhere ? [] : [awayHere]),
    ...(away.length > 1 || (away.length === 1 && !isAway)
      ? [{ label: t('away.backEverywhere'), run: () => comeBack(server, true) }]
      : []),
    ...(wantsVoice(self) ? talkEntries(server, self) : []),
    {
      label: t('commander.menu'),
      checked: isCommander,
      run: () =>
        run(
          request('connection:set-own-channel-commander', { connectionId: server.id, enabled: !isCommander }),
        ),
    },
  ];
}
