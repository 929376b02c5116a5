import type { Server } from '../../stores/servers';
import { connections } from '../../stores/servers';
import { useMay } from '../../stores/rights';
import { settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { comeBack, talkEntries } from '../../actions/own';

// Tells the user why others cannot hear them although the microphone is not muted: the user is away, or needs
// permission to talk. Each note has buttons to change that.
export function OwnNotes({ server }: { server: Server }) {
  const isAway = useStore(connections, ({ list }) => list.find(({ id }) => id === server.id)?.away ?? false);
  const isAwayElsewhere = useStore(connections, ({ list }) =>
    list.some(({ id, away }) => away && id !== server.id),
  );
  // Users who have gone away on all servers at once also come back on all at once.
  const isEverywhere = useStore(settings, ({ awayEverywhere }) => awayEverywhere) && isAwayElsewhere;
  const self = useStore(server.tree.self);
  useMay(server.id);
  const hasAsked = self?.flags.includes('talk-request');
  return (
    <>
      {isAway && (
        <p>
          {t('away.note')}{' '}
          {!isEverywhere && (
            <button className="link-btn" onClick={() => comeBack(server)}>
              {t('away.back')}
            </button>
          )}
          {isAwayElsewhere && (
            <button className="link-btn" onClick={() => comeBack(server, true)}>
              {t('away.backEverywhere')}
            </button>
          )}
        </p>
      )}
      {self && !self.meta.canTalk && (
        <p>
          {t(hasAsked ? 'talkPower.asked' : 'talkPower.note')}{' '}
          {talkEntries(server, self).map(({ label, run }) => (
            <button key={label} className="link-btn" data-gives-up={hasAsked || undefined} onClick={run}>
              {label}
            </button>
          ))}
        </p>
      )}
    </>
  );
}
