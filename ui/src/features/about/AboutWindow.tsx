import './about.css';
import { useEffect, useState } from 'react';
import { request } from '../../backend/backend';
import type { AboutInfo } from '../../backend/app';
import { WindowFrame } from '../../components/WindowFrame';
import { run } from '../../stores/dialogs';
import { formatDate, t } from '../../texts';

export default function AboutWindow() {
  const [about, setAbout] = useState<AboutInfo | null>(null);
  useEffect(() => run(request('app:get-about-info').then(setAbout)), []);
  const built = about && formatDate(about.buildTimestamp, 'date');
  return (
    <WindowFrame title={t('window.about')} className="about" onlyClose>
      <div className="about-head">
        <img src="./brand/logo-128.png" alt="" width={72} height={72} />
        <div>
          <h2>Talvori KQ</h2>
          {about && <p>{t('about.version', { version: about.version })}</p>}
          {built && <p className="hint">{t('about.built', { date: built })}</p>}
        </div>
      </div>
      {about && (
        <dl className="kq-card about-facts">
          <dt>{t('about.system')}</dt>
          <dd>
            {about.os} · {about.arch}
          </dd>
          <dt>{t('about.engine')}</dt>
          <dd>{about.webviewVersion}</dd>
          {Object.entries(about.packages ?? {}).map(([name, versions]) => [
            <dt key={name}>{name}</dt>,
            <dd key={`${name} version`}>{versions.join(', ')}</dd>,
          ])}
        </dl>
      )}
    </WindowFrame>
  );
}
