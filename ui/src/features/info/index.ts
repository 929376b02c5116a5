import { request } from '../../backend/backend';
import type { FlatChannel } from '../../backend/tree';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';
import { askDescription } from '../../actions/people';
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
          ? [
              {
                label: t('clientDescription.menu'),
                needs: ['b_client_modify_description'],
                run: () => run(askDescription(server, person)),
              },
              { label: t('connInfo.menu'), run: () => showClientConnection(server, person) },
            ]
          : []),
      ];
    },
    channel(server, { id, flags }) {
      const subscribe = (on: boolean) =>
        run(
          request('connection:subscribe-channel', { connectionId: server.id, channelId: id, subscribe: on }),
        );
      const isUnseen = flags.includes('unseen');
      return flags.includes('spacer') || flags.includes('own-channel')
        ? []
        : [
            '-',
            {
              label: t(isUnseen ? 'subscribe.channel' : 'subscribe.notChannel'),
              run: () => subscribe(isUnseen),
            },
          ];
    },
    server(server) {
      const subscribe = (on: boolean) =>
        run(request('connection:subscribe-all-channels', { connectionId: server.id, subscribe: on }));
      const channels = server.tree
        .channels()
        .filter(({ flags }) => !flags.includes('spacer') && !flags.includes('own-channel'));
      const isUnseen = ({ flags }: FlatChannel) => flags.includes('unseen');
      return [
        '-',
        ...(channels.some(isUnseen) ? [{ label: t('subscribe.all'), run: () => subscribe(true) }] : []),
        ...(channels.every(isUnseen) ? [] : [{ label: t('subscribe.none'), run: () => subscribe(false) }]),
        '-',
        { label: t('connInfo.menu'), run: () => showServerConnection(server) },
      ];
    },
    self(server) {
      const self = server?.tree.self.get();
      return [
        ...ownEntries(server),
        ...(server && self
          ? [
              {
                label: t('clientDescription.menu'),
                needs: ['b_client_modify_own_description', 'b_client_modify_description'],
                run: () => run(askDescription(server, self)),
              },
            ]
          : []),
      ];
    },
  },
};
