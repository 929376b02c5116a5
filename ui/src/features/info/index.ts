import { request } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';
import { letTalk, ownEntries, wantsVoice } from '../../actions/own';
import { showClientConnection, showServerConnection } from '../../actions/showConnection';

export const info: Feature = {
  windows: {
    'dialog/client-connection-info': () => import('./ClientConnectionWindow'),
    'dialog/server-connection-info': () => import('./ServerConnectionWindow'),
  },
  parts: () => import('./parts'),
  menus: {
    people(server, people) {
      const silent = people.filter(wantsVoice);
      const talkers = people.filter(({ flags }) => flags.includes('is-talker'));
      const [person, ...others] = people;
      return [
        ...(silent.length > 0
          ? [
              {
                label: t('talkPower.grant'),
                needs: ['b_client_set_talker'],
                run: () => letTalk(server, silent, true),
              },
            ]
          : []),
        ...(talkers.length > 0
          ? [
              {
                label: t('talkPower.revoke'),
                needs: ['b_client_set_talker'],
                run: () => letTalk(server, talkers, false),
              },
            ]
          : []),
        ...(person && others.length === 0
          ? [{ label: t('connInfo.menu'), run: () => showClientConnection(server, person) }]
          : []),
      ];
    },
    channel(server, { id, flags }) {
      const subscribe = (on: boolean) =>
        run(
          request('connection:subscribe-channel', { connectionId: server.id, channelId: id, subscribe: on }),
        );
      // Nothing tells which it is, so both are there.
      return flags.includes('spacer')
        ? []
        : [
            '-',
            { label: t('subscribe.channel'), run: () => subscribe(true) },
            { label: t('subscribe.notChannel'), run: () => subscribe(false) },
          ];
    },
    server(server) {
      const subscribe = (on: boolean) =>
        run(request('connection:subscribe-all-channels', { connectionId: server.id, subscribe: on }));
      return [
        '-',
        { label: t('subscribe.all'), run: () => subscribe(true) },
        { label: t('subscribe.none'), run: () => subscribe(false) },
        '-',
        { label: t('connInfo.menu'), run: () => showServerConnection(server) },
      ];
    },
    self: ownEntries,
  },
};
