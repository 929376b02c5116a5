import './clientState.css';
import {
  AudioLines,
  BellRing,
  Camera,
  CircleSlash,
  Clock,
  Disc,
  EarOff,
  Flag,
  Gamepad2,
  Hand,
  MicOff,
  MonitorUp,
  Music,
  Radio,
  type LucideIcon,
  VolumeX,
  Bot,
} from 'lucide-react';
import type { Activity, ClientFlag, ClientNode, FlatChannel } from '../backend/tree';
import { isMutedForMe } from '../stores/localAudio';
import { settings } from '../stores/settings';
import { useStore } from '../stores/store';
import { withoutControls, t, type TextKey } from '../texts';
import { Avatar } from './pictures/Avatar';

interface Mark {
  flag: ClientFlag;
  Icon: LucideIcon;
  text: TextKey;
}

// Only the most important state is shown before the name: the first one in this list. Each icon has its own
// shape, so that nobody needs the colour to tell them apart.
const leading: Mark[] = [
  { flag: 'whispering', Icon: Radio, text: 'person.whispering' },
  { flag: 'talking', Icon: AudioLines, text: 'person.talking' },
  { flag: 'away', Icon: Clock, text: 'person.away' },
  { flag: 'output-muted', Icon: VolumeX, text: 'person.outputMuted' },
  { flag: 'input-muted', Icon: MicOff, text: 'person.inputMuted' },
];

const trailing: Mark[] = [
  { flag: 'talk-request', Icon: Hand, text: 'person.talkRequest' },
  { flag: 'is-talker', Icon: BellRing, text: 'person.isTalker' },
  { flag: 'channel-commander', Icon: Flag, text: 'person.commander' },
  { flag: 'camera-live', Icon: Camera, text: 'person.camera' },
  { flag: 'screen-live', Icon: MonitorUp, text: 'person.screen' },
  { flag: 'recording', Icon: Disc, text: 'person.recording' },
];

const leadingMark = ({ flags }: ClientNode) => leading.find(({ flag }) => flags.includes(flag));

export const useMutedForMe = (client: ClientNode | null): boolean =>
  useStore(settings, (now) => isMutedForMe(now, client?.meta.uid));

interface ClientLightProps {
  connectionId: string;
  client: ClientNode;
}

// Shows a person's avatar, with a ring while they talk. If they have another state, such as "away", its icon
// replaces the avatar.
export function ClientLight({ connectionId, client }: ClientLightProps) {
  const { type, name, meta } = client;
  const mark = leadingMark(client);
  const hasFace = type === 'user' && meta.canTalk && (!mark || mark.flag === 'talking');
  const Icon = mark?.Icon ?? (type === 'bot' ? Bot : CircleSlash);
  return (
    <span className={`client-light ${mark?.flag ?? 'quiet'}`} aria-hidden>
      {hasFace ? (
        <Avatar
          connectionId={connectionId}
          name={name}
          uniqueId={meta.uid}
          avatarHash={meta.avatarHash}
          size={18}
          isQuiet
        />
      ) : (
        <Icon size={14} />
      )}
    </span>
  );
}

export function ClientBadges({ client, isMutedForMe }: { client: ClientNode; isMutedForMe: boolean }) {
  const { activity } = client.meta;
  return (
    <>
      {activity &&
        (activity.kind === 'game' ? <Gamepad2 size={13} aria-hidden /> : <Music size={13} aria-hidden />)}
      {trailing.map(
        ({ flag, Icon }) =>
          client.flags.includes(flag) && <Icon key={flag} size={13} className={flag} aria-hidden />,
      )}
      {isMutedForMe && <EarOff size={13} className="muted-for-me" aria-hidden />}
    </>
  );
}

export function activityText({ kind, name, detail }: Activity): string {
  const what = { name: withoutControls(name), detail: withoutControls(detail ?? '') };
  if (kind === 'game') return t('activity.playing', what);
  return t(what.detail ? 'activity.listeningTrack' : 'activity.listening', what);
}

// The person's states as texts, for example for screen readers.
export function clientStates(client: ClientNode, isMutedForMe: boolean): string[] {
  const marks = [...leading, ...trailing].filter(({ flag }) => client.flags.includes(flag));
  const words = marks.map(({ text }) => t(text));
  if (!client.meta.canTalk) words.push(t('person.cannotTalk'));
  if (isMutedForMe) words.push(t('person.mutedForMe'));
  const { activity } = client.meta;
  return activity ? [...words, activityText(activity)] : words;
}

export function channelStates({ flags }: FlatChannel): string[] {
  const states = [];
  if (flags.includes('own-channel')) states.push(t('channel.own'));
  if (flags.includes('password')) states.push(t('channel.password'));
  if (flags.includes('moderated')) states.push(t('channel.moderated'));
  if (flags.includes('full')) states.push(t('channel.full'));
  return states;
}
