import { useEffect, useState } from 'react';
import { quietly, request } from '../../backend/backend';
import type { Activity } from '../../backend/tree';
import { Setting, Switch } from '../../components/Setting';
import { activityText } from '../../components/ClientState';
import { t } from '../../texts';
import { ShareCard } from './ShareCard';
import { useActivitySettings } from './useActivitySettings';

export default function ActivityPage() {
  const { wanted, change } = useActivitySettings();
  const [current, setCurrent] = useState<Activity | null>(null);
  useEffect(() => quietly(request('activity:get-current').then(setCurrent)), [wanted]);
  if (!wanted) return null;
  const { share, games, music } = wanted;
  return (
    <>
      <ShareCard isOn={share} onChange={(on) => change({ share: on })} />
      <section className="kq-card">
        <Switch
          title={t('activity.games')}
          isOn={games}
          disabled={!share}
          onChange={(on) => change({ games: on })}
        />
        <Switch
          title={t('activity.music')}
          hint={t('activity.musicHint')}
          isOn={music}
          disabled={!share}
          onChange={(on) => change({ music: on })}
        />
      </section>
      <section className="kq-card">
        <Setting title={t('activity.current')}>
          <output dir="auto">{current ? activityText(current) : t('activity.nothing')}</output>
        </Setting>
      </section>
    </>
  );
}
