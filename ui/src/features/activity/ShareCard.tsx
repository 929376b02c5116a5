import { useEffect, useRef } from 'react';
import { Switch } from '../../components/Setting';
import { changeSettings } from '../../stores/settings';
import { t } from '../../texts';
import { useActivitySettings } from './useActivitySettings';

interface ShareCardProps {
  isOn: boolean;
  onChange: (on: boolean) => void;
}

// Whether others see what the user plays and hears, and who they are.
export function ShareCard(props: ShareCardProps) {
  return (
    <section className="kq-card">
      <Switch title={t('activity.share')} hint={t('activity.shareHint')} {...props} />
    </section>
  );
}

// For the first start. Whoever has seen it is not told again.
export function FirstShareCard() {
  const { wanted, change } = useActivitySettings();
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!place.current) return;
    const observer = new IntersectionObserver(
      ([card]) => card?.isIntersecting && changeSettings({ activityExplained: true }),
      { threshold: 1 },
    );
    observer.observe(place.current);
    return () => observer.disconnect();
  }, [wanted === null]);
  if (!wanted) return null;
  return (
    <div ref={place}>
      <ShareCard isOn={wanted.share} onChange={(share) => change({ share })} />
    </div>
  );
}
