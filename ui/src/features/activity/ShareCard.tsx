import { useEffect, useRef } from 'react';
import { Switch } from '../../components/Setting';
import { timeToRead } from '../../components/useCanBeRead';
import { dialogs } from '../../stores/dialogs';
import { changeSettings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { useActivitySettings } from './useActivitySettings';

interface ShareCardProps {
  isOn: boolean;
  onChange: (on: boolean) => void;
}

// The switch that decides whether others see what the user plays and hears. Its hint says who these others
// are.
export function ShareCard(props: ShareCardProps) {
  return (
    <section className="kq-card">
      <Switch title={t('activity.share')} hint={t('activity.shareHint')} {...props} />
    </section>
  );
}

// The switch on the welcome page with which the user shares their activity. If the user has seen this switch
// for long enough, `explainOnServer` does not show its notice about the activity. The time while a dialog
// covers the switch does not count.
export function FirstShareCard() {
  const { wanted, change } = useActivitySettings();
  const place = useRef<HTMLDivElement>(null);
  const isCovered = useStore(dialogs, ({ length }) => length > 0);
  useEffect(() => {
    if (!place.current || isCovered) return;
    let timer = 0;
    const observer = new IntersectionObserver(
      ([card]) => {
        clearTimeout(timer);
        if (card?.isIntersecting)
          timer = window.setTimeout(() => changeSettings({ activityExplained: true }), timeToRead);
      },
      { threshold: 1 },
    );
    observer.observe(place.current);
    return () => {
      observer.disconnect();
      clearTimeout(timer);
    };
  }, [wanted === null, isCovered]);
  if (!wanted) return null;
  return (
    <div ref={place}>
      <ShareCard isOn={wanted.share} onChange={(share) => change({ share })} />
    </div>
  );
}
