import './changelog.css';
import { useEffect, useState } from 'react';
import { request } from '../../backend/backend';
import { WindowFrame } from '../../components/WindowFrame';
import { run } from '../../stores/dialogs';
import { currentLanguage, t } from '../../texts';
import { parseChangelog, type Release } from './changelog';

export default function ChangelogWindow() {
  const [releases, setReleases] = useState<Release[] | null>(null);
  useEffect(
    () =>
      run(request('app:get-changelog', currentLanguage()).then((text) => setReleases(parseChangelog(text)))),
    [],
  );
  return (
    <WindowFrame title={t('window.changelog')} className="changelog">
      {releases?.length === 0 && <p className="hint">{t('changelog.empty')}</p>}
      {releases?.map(({ version, changes }) => (
        <section key={version} className="kq-card">
          <h2>{version}</h2>
          <ul>
            {changes.map(({ kind, text }, i) => (
              <li key={i}>
                <span className={`change ${kind}`}>{t(`changelog.${kind}`)}</span>
                <bdi>{text}</bdi>
              </li>
            ))}
          </ul>
        </section>
      ))}
    </WindowFrame>
  );
}
