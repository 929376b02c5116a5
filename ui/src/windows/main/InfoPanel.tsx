import { MessageSquare, Zap } from 'lucide-react';
import { joinChannel, openPrivateChat } from '../../actions/people';
import type { ClientNode, FlatChannel } from '../../backend/tree';
import { openLink } from '../../components/chat/Markup';
import { webAddress } from '../../components/chat/markup';
import { clientStates, useMutedForMe } from '../../components/tree/ClientState';
import { channelStates, useNode } from '../../components/tree/TreeRowView';
import { askPoke } from '../../features/pokes/askPoke';
import { isClient, rootId } from '../../stores/channelTree';
import type { Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { view } from '../../stores/view';
import { locale, t } from '../../texts';

// Tells about whatever is selected in the tree.
export function InfoPanel({ server }: { server: Server }) {
  const { current } = useStore(server.treeView);
  const node = useNode(server.tree, current ?? rootId);
  return (
    <aside className="info-panel-shell" aria-label={t('info.label')}>
      <div className="side-panel">
        {!node || node.type === 'server' ? (
          <ServerDetails server={server} />
        ) : isClient(node) ? (
          <>
            <ClientDetails server={server} client={node} />
            {/* Nobody needs to be told much about himself. */}
            {node.meta.isSelf && (
              <>
                <hr />
                <ServerDetails server={server} />
              </>
            )}
          </>
        ) : (
          <ChannelDetails server={server} channel={node} />
        )}
      </div>
    </aside>
  );
}

type Fact = [label: string, value: string | number | null | undefined];

function Facts({ facts }: { facts: Fact[] }) {
  const known = facts.filter(([, value]) => value !== null && value !== undefined && value !== '');
  return (
    <dl>
      {known.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}

function ServerDetails({ server }: { server: Server }) {
  const { info } = useStore(server.status);
  const { showHostBanner } = useStore(view);
  const people = useStore(server.tree.shape, () => server.tree.clients().length);
  const channels = useStore(
    server.tree.shape,
    () => server.tree.channels().filter(({ flags }) => !flags.includes('spacer')).length,
  );
  if (!info?.name) return <p className="hint">{t('info.noServer')}</p>;
  const banner = showHostBanner ? webAddress(info.bannerUrl ?? '') : null;
  const link = webAddress(info.bannerLinkUrl ?? '');
  const button = webAddress(info.hostButtonUrl ?? '');
  const image = banner && <img className="banner" src={banner} alt={t('info.banner', { name: info.name })} />;
  return (
    <>
      {link && image ? (
        <a href={link} onClick={openLink}>
          {image}
        </a>
      ) : (
        image
      )}
      <h2>{info.name}</h2>
      <Facts
        facts={[
          [t('info.address'), info.address],
          [t('info.people'), t('info.peopleOf', { count: people, max: info.maxClients })],
          [t('info.channels'), channels],
          [t('info.online'), uptime(info.onlineSince)],
          [t('info.version'), [info.version, info.platform].filter(Boolean).join(' · ')],
        ]}
      />
      {button && (
        <a className="kq-btn" href={button} onClick={openLink}>
          {info.hostButtonTooltip || new URL(button).host}
        </a>
      )}
    </>
  );
}

// The backend tells it in German, whatever the language: days, hours, minutes, seconds.
function uptime(text: string): string {
  const [days = 0, hours = 0, minutes = 0] = (text.match(/\d+/g) ?? []).map(Number);
  if (!text) return '';
  return days > 0 ? t('info.daysHours', { days, hours }) : t('info.hoursMinutes', { hours, minutes });
}

function ChannelDetails({ server, channel }: { server: Server; channel: FlatChannel }) {
  const isOwn = useStore(server.tree.self)?.parentId === channel.id;
  const people = server.tree.clientsBelow(channel.id).length;
  const isSpacer = channel.flags.includes('spacer');
  return (
    <>
      <h2>{channel.name}</h2>
      <p className="hint">{channelStates(channel).join(' · ')}</p>
      {!isSpacer && <Facts facts={[[t('info.people'), people]]} />}
      {!isSpacer && !isOwn && (
        <button className="kq-btn" onClick={() => joinChannel(server, channel.id)}>
          {t('context.join')}
        </button>
      )}
    </>
  );
}

const countryName = (code: string) =>
  /^[A-Z]{2}$/.test(code) ? new Intl.DisplayNames(locale(), { type: 'region' }).of(code) : code;

function ClientDetails({ server, client }: { server: Server; client: ClientNode }) {
  const { nickname, awayMessage, talkRequestMessage, country, isSelf } = client.meta;
  const channel = server.tree.get(client.parentId)?.name;
  const isMutedForMe = useMutedForMe(client);
  return (
    <>
      <h2>{nickname}</h2>
      <p className="hint">{isSelf ? t('info.you') : channel}</p>
      <ul className="states">
        {clientStates(client, isMutedForMe).map((state) => (
          <li key={state}>{state}</li>
        ))}
      </ul>
      <Facts
        facts={[
          [t('info.awayMessage'), awayMessage],
          [t('info.talkRequest'), talkRequestMessage],
          [t('info.country'), country && countryName(country)],
        ]}
      />
      {!isSelf && (
        <div className="button-row start">
          <button className="kq-btn" onClick={() => openPrivateChat(server, client)}>
            <MessageSquare size={14} />
            {t('context.privateChat')}
          </button>
          <button className="kq-btn" onClick={() => askPoke(server, client)}>
            <Zap size={14} />
            {t('context.poke')}
          </button>
        </div>
      )}
    </>
  );
}
