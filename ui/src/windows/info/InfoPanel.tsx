import './info.css';
import { MessageSquare, SignalHigh, SignalLow, SignalMedium } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { joinChannel, openPrivateChat } from '../../actions/people';
import type { ServerInfo } from '../../backend/connection';
import { outsidePicture } from '../../backend/pictures';
import type { ClientFlag, ClientNode, FlatChannel } from '../../backend/tree';
import { Markup, openLink } from '../../components/markup/Markup';
import { webAddress } from '../../components/markup/markup';
import { LocalVolume } from '../../components/voice/LocalVolume';
import { OutsidePicture } from '../../components/OutsidePicture';
import { ShortDate } from '../../components/ShortDate';
import { channelStates, clientStates } from '../../components/ClientState';
import { isClient, rootId, useNode } from '../../stores/channelTree';
import { undisclosedHost } from '../../stores/hosts';
import { useMay } from '../../stores/rights';
import type { Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { view } from '../../stores/view';
import { withoutControls, t } from '../../texts';
import { Avatar } from '../../components/pictures/Avatar';
import { OwnAvatar } from './OwnAvatar';
import { ServerIcon } from '../../components/pictures/ServerIcon';
import { FeatureParts } from '../FeatureParts';
import type { ChannelInfo, UserInfo } from '../../backend/info';
import { useFreshPicture } from './useFreshPicture';
import { type Details, follow, type Quality, qualityOf } from './details';
import { letTalk, wantsVoice } from '../../actions/own';
import { showClientConnection, showServerConnection } from '../../actions/showConnection';
import {
  channelKind,
  codecText,
  countryName,
  knownOrEmpty,
  formatMilliseconds,
  shortVersion,
  shownName,
  uptime,
} from '../../components/words';

// Shows details of the selected person or channel, or of the user if nothing is selected. Details that need a
// request to the server are at the bottom, so that nothing moves when they arrive.
export function InfoPanel({ server }: { server: Server }) {
  const { current } = useStore(server.treeView);
  const own = useStore(server.tree.self, (self) => self?.id) ?? rootId;
  const wanted = useNode(server.tree, current ?? '') ? current! : own;
  // The previous details stay visible until those of the newly selected node arrive.
  const [{ id, user, channel }, setDetails] = useState<Details>({ id: rootId });
  useEffect(() => follow(server, wanted, setDetails), [server, wanted]);
  const node = useNode(server.tree, id);
  return (
    <aside className="info-panel-shell" aria-label={t('info.label')}>
      <div className="side-panel">
        {!node || node.type === 'server' ? (
          <ServerDetails server={server} />
        ) : isClient(node) ? (
          node.meta.isSelf ? (
            // If the user selects themselves in the tree, the panel shows a few details about them, and below
            // them those of the server.
            <>
              <Person server={server} client={node} place={t('info.you')} />
              <States client={node} />
              <Groups server={server} client={node} info={user} />
              <Facts facts={forumFacts(user)} />
              <hr />
              <ServerDetails server={server} />
            </>
          ) : node.type === 'bot' ? (
            <FeatureParts key={id} at="bot" server={server} client={node} />
          ) : (
            <ClientDetails key={id} server={server} client={node} info={user} />
          )
        ) : (
          <ChannelDetails server={server} channel={node} info={channel} />
        )}
      </div>
    </aside>
  );
}

type Fact = [label: string, value: ReactNode];

function Facts({ facts }: { facts: Fact[] }) {
  const told = facts.filter(([, value]) => value || value === 0);
  return (
    <dl>
      {told.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}

const forumFacts = (info: UserInfo | null | undefined): Fact[] => [
  [
    t('info.badges'),
    info && info.badges.length > 0 && (
      <span className="badges">
        {info.badges.map(({ id, name, imageUrl }) => (
          <span key={id}>
            <OutsidePicture url={imageUrl} alt="" /> {withoutControls(name)}{' '}
          </span>
        ))}
      </span>
    ),
  ],
  [t('info.forum'), info?.forumAccount && withoutControls(info.forumAccount)],
];

function ServerDetails({ server }: { server: Server }) {
  const { info, state } = useStore(server.status);
  const isConnected = state === 'connected';
  const people = useStore(server.tree.shape, () => server.tree.clients().length);
  const channels = useStore(
    server.tree.shape,
    () => server.tree.channels().filter(({ flags }) => !flags.includes('spacer')).length,
  );
  const { showHostBanner } = useStore(view);
  if (!info?.name) return <p className="hint">{t('info.noServer')}</p>;
  const button = webAddress(info.hostButtonUrl ?? '');
  const link = webAddress(info.bannerLinkUrl ?? '');
  const banner = showHostBanner && <Banner server={server} info={info} />;
  return (
    <>
      <h2 dir="auto">
        <ServerIcon
          connectionId={server.id}
          iconId={info.iconId}
          serverUniqueId={info.uniqueId ?? undefined}
        />
        {info.name}
      </h2>
      <Facts
        facts={[
          // While the server is disconnected, the numbers of people and channels are unknown and not shown.
          [t('info.people'), isConnected && t('info.peopleOf', { count: people, max: info.maxClients })],
          [t('info.channels'), isConnected && channels],
          [t('info.online'), isConnected && uptime(info.onlineSince)],
          [t('info.address'), info.address],
          [t('info.version'), [shortVersion(info.version), info.platform].filter(Boolean).join(' · ')],
        ]}
      />
      <button className="link-btn" onClick={() => showServerConnection(server)}>
        {t('connInfo.menu')}
      </button>
      {button && (
        <a className="kq-btn host-button" href={button} title={button} onClick={openLink}>
          {showHostBanner && <OutsidePicture url={info.hostButtonIconUrl} alt="" connectionId={server.id} />}
          <span>
            <bdi>{info.hostButtonTooltip}</bdi>
            <bdi className="link-host">{undisclosedHost(button, info.hostButtonTooltip ?? '')}</bdi>
          </span>
        </a>
      )}
      {/* The banner is last, because its height is unknown until it is loaded. */}
      {link ? (
        <a className="banner" href={link} title={link} onClick={openLink}>
          {banner}
        </a>
      ) : (
        <div className="banner">{banner}</div>
      )}
    </>
  );
}

const bannerSizes = ['as-it-is', 'filling', 'fitting'] as const;

// The server's banner. The server may change the picture behind the address, and tells how often to load it
// again.
function Banner({ server, info }: { server: Server; info: ServerInfo }) {
  const address = webAddress(info.bannerUrl ?? '');
  const picture = useFreshPicture(address && outsidePicture(address, server.id), info.bannerInterval);
  if (!picture) return null;
  const name = t('info.banner', { name: info.name });
  return <img className={bannerSizes[info.bannerMode]} src={picture} alt={name} />;
}

interface ChannelDetailsProps {
  server: Server;
  channel: FlatChannel;
  info: ChannelInfo | null | undefined;
}

function ChannelDetails({ server, channel, info }: ChannelDetailsProps) {
  const isConnected = useStore(server.status, ({ state }) => state === 'connected');
  const isOwn = useStore(server.tree.self)?.parentId === channel.id;
  const people = server.tree.clientsBelow(channel.id).length;
  const hint = [...channelStates(channel), ...(info ? channelKind(info) : [])].join(' · ');
  if (channel.flags.includes('spacer')) return <h2 dir="auto">{channel.name}</h2>;
  return (
    <>
      <h2 dir="auto">
        {channel.meta.trailingIcons.map((icon, i) => (
          <ServerIcon key={`${i} ${icon.iconId}`} connectionId={server.id} {...icon} />
        ))}
        {shownName(channel.name)}
      </h2>
      <p className="hint">{hint}</p>
      {info?.topic && (
        <p dir="auto">
          <Markup text={info.topic} isOfServer />
        </p>
      )}
      {isConnected && !isOwn && (
        <button className="kq-btn" onClick={() => joinChannel(server, channel.id)}>
          {t('context.join')}
        </button>
      )}
      <Facts
        facts={[
          [
            t('info.people'),
            isConnected &&
              (channel.flags.includes('unseen')
                ? t('info.notSubscribed')
                : info && info.maxClients !== 'unlimited'
                  ? t('info.peopleOf', { count: people, max: info.maxClients })
                  : people),
          ],
          [t('info.codec'), info && codecText(info.codec)],
        ]}
      />
      <Description text={info?.description} connectionId={server.id} />
      <FeatureParts at="channel" server={server} channel={channel} info={info} />
    </>
  );
}

function Description({ text, connectionId }: { text: string | undefined; connectionId: string }) {
  if (!text?.trim()) return null;
  return (
    <div className="description markup" dir="auto">
      <Markup text={text} description={{ connectionId }} />
    </div>
  );
}

interface ClientDetailsProps {
  server: Server;
  client: ClientNode;
  info: UserInfo | null | undefined;
}

function ClientDetails({ server, client, info }: ClientDetailsProps) {
  const { country, uid } = client.meta;
  const channel = useNode(server.tree, client.parentId)?.name;
  const may = useMay(server.id);
  return (
    <>
      <Person server={server} client={client} place={channel} />
      <div className="button-row">
        <button className="kq-btn" onClick={() => openPrivateChat(server, client)}>
          <MessageSquare size={14} />
          {t('context.privateChat')}
        </button>
        <FeatureParts at="personButton" server={server} client={client} />
      </div>
      {uid && <LocalVolume uid={uid} />}
      <States client={client} />
      {may('b_client_set_talker') && wantsVoice(client) && (
        <button className="kq-btn" onClick={() => letTalk(server, [client], true)}>
          {t('talkPower.grant')}
        </button>
      )}
      <Groups server={server} client={client} info={info} />
      <Description text={info?.description} connectionId={server.id} />
      <Facts
        facts={[
          ...forumFacts(info),
          [t('info.country'), country && countryName(country)],
          [t('info.onlineSince'), info?.lastConnectedAt && <ShortDate at={info.lastConnectedAt * 1000} />],
          [
            t('info.version'),
            info && [shortVersion(info.version), info.platform].filter(Boolean).join(' · '),
          ],
          [
            t('info.connection'),
            typeof info?.ping === 'number' && (
              <button className="link-btn" onClick={() => showClientConnection(server, client)}>
                {/* A ping of 0 means that it is unknown. People who use this program always have 0, because
                    it does not report its ping to servers. */}
                {info.ping > 0 ? (
                  <>
                    <Signal quality={qualityOf(info.ping)} /> {formatMilliseconds(info.ping)}
                  </>
                ) : (
                  '–'
                )}
              </button>
            ),
          ],
        ]}
      />
      <FeatureParts at="person" server={server} client={client} info={info} />
    </>
  );
}

interface PersonProps {
  server: Server;
  client: ClientNode;
  place: string | undefined;
}

function Person({ server, client, place }: PersonProps) {
  const { nickname, uid, avatarHash, isSelf } = client.meta;
  return (
    <>
      <div className={client.flags.some((flag) => inFace.includes(flag)) ? 'person talking' : 'person'}>
        {isSelf ? (
          <OwnAvatar server={server} self={client} size={40} />
        ) : (
          <Avatar connectionId={server.id} name={nickname} uniqueId={uid} avatarHash={avatarHash} size={40} />
        )}
        <div>
          <h2 dir="auto">{shownName(nickname)}</h2>
          <p className="hint">{place}</p>
        </div>
      </div>
    </>
  );
}

// While a person is talking or whispering, only the ring around the avatar shows it. A text would appear and
// disappear all the time, and everything below it would move.
const inFace: ClientFlag[] = ['talking', 'whispering'];

// Lists a person's states, such as "away". The list is below the buttons. A click on a button may change the
// list, and the button must not move then.
function States({ client }: { client: ClientNode }) {
  const { awayMessage, talkRequestMessage } = client.meta;
  const messages = { [t('person.away')]: awayMessage, [t('person.talkRequest')]: talkRequestMessage };
  const quiet = { ...client, flags: client.flags.filter((flag) => !inFace.includes(flag)) };
  return (
    <ul className="states">
      {clientStates(quiet, false).map((state) => (
        <li key={state}>
          {state}
          {messages[state] && ': '}
          <bdi>{messages[state]}</bdi>
        </li>
      ))}
    </ul>
  );
}

interface GroupsProps {
  server: Server;
  client: ClientNode;
  info: UserInfo | null | undefined;
}

function Groups({ server, client, info }: GroupsProps) {
  // A person's server group and channel group often have the same name. It is shown only once.
  const names = new Set(
    info ? [...info.serverGroups, info.channelGroup].map(knownOrEmpty).filter(Boolean) : [],
  );
  return (
    <ul className="chips" aria-label={t('info.groups')}>
      {[...names].map((name) => (
        <li key={name} dir="auto">
          {client.meta.trailingIcons.map(
            ({ title, ...icon }, i) =>
              title === name && (
                <ServerIcon key={`${i} ${icon.iconId}`} connectionId={server.id} {...icon} size={14} />
              ),
          )}
          {name}
        </li>
      ))}
    </ul>
  );
}

const signals = { good: SignalHigh, fair: SignalMedium, poor: SignalLow };

function Signal({ quality }: { quality: Quality }) {
  const Icon = signals[quality];
  return <Icon size={14} className={quality} role="img" aria-label={t(`info.quality.${quality}`)} />;
}
