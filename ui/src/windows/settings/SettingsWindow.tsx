import './settings.css';
import { Headphones, Keyboard, Mic, Radio, SlidersHorizontal } from 'lucide-react';
import { type ComponentType, type KeyboardEvent, lazy, Suspense, useState } from 'react';
import { askBeforeLeaving } from '../../components/unsaved';
import { WindowFrame } from '../../components/WindowFrame';
import { startServers } from '../../stores/servers';
import { useServices } from '../../stores/services';
import { startVoice } from '../../stores/voice';
import { t, type TextKey } from '../../texts';
import { features } from '../../features';
import { type SettingsPage, settingsGroups, type WindowProps } from '../../features/feature';
import { GeneralPage } from './GeneralPage';
import { HotkeysPage } from './HotkeysPage';
import { MicrophonePage } from './MicrophonePage';
import { PlaybackPage } from './PlaybackPage';
import { WhisperPage } from './WhisperPage';

interface Page extends Pick<SettingsPage, 'group' | 'needs'> {
  name: string;
  title: TextKey;
  Icon: typeof Mic;
  Content: ComponentType;
}

const all: Page[] = [
  {
    name: 'general',
    group: 'program',
    title: 'settings.general',
    Icon: SlidersHorizontal,
    Content: GeneralPage,
  },
  { name: 'microphone', group: 'sound', title: 'settings.microphone', Icon: Mic, Content: MicrophonePage },
  { name: 'playback', group: 'sound', title: 'settings.playback', Icon: Headphones, Content: PlaybackPage },
  { name: 'hotkeys', group: 'keys', title: 'settings.hotkeys', Icon: Keyboard, Content: HotkeysPage },
  { name: 'whisper', group: 'keys', title: 'settings.whisper', Icon: Radio, Content: WhisperPage },
  ...features.flatMap(({ settingsPages = [] }) =>
    settingsPages.map(({ load, ...page }) => ({ ...page, Content: lazy(load) })),
  ),
];

startServers();
startVoice();

let chosen = ''; // the settings page that the user has selected last

export default function SettingsWindow({ params }: WindowProps) {
  const [name, setName] = useState(params.get('page') ?? chosen);
  const services = useServices();
  const pages = settingsGroups.flatMap((group) =>
    all.filter((each) => each.group === group && (!each.needs || services.includes(each.needs))),
  );
  const page = pages.find((each) => each.name === name) ?? pages[0]!;

  function show(next: string): void {
    chosen = next;
    setName(next);
    // The window's URL may still name the settings page that was shown first, although the user has now
    // selected another one. So remove the name. Otherwise the first page would open again when the language
    // changes. The program also could not open the first page again, because the URL would not change.
    history.replaceState(null, '', location.hash.replace(/\?.*/s, ''));
  }
  function onKeyDown({ key }: KeyboardEvent): void {
    const step = key === 'ArrowDown' ? 1 : key === 'ArrowUp' ? -1 : 0;
    const next = pages[pages.indexOf(page) + step];
    if (!step || !next) return;
    askBeforeLeaving(() => {
      show(next.name);
      document.getElementById(`tab-${next.name}`)?.focus();
    });
  }

  return (
    <WindowFrame title={t('settings.windowTitle')} className="settings">
      <div className="settings-nav" role="tablist" aria-orientation="vertical" onKeyDown={onKeyDown}>
        {pages.map(({ name: each, group, title, Icon }, i) => (
          <button
            key={each}
            id={`tab-${each}`}
            role="tab"
            className={i > 0 && group !== pages[i - 1]!.group ? 'begins-group' : undefined}
            aria-selected={each === page.name}
            aria-controls="settings-page"
            tabIndex={each === page.name ? 0 : -1}
            onClick={() => each !== page.name && askBeforeLeaving(() => show(each))}
          >
            <Icon size={16} aria-hidden />
            {t(title)}
          </button>
        ))}
      </div>
      <div
        id="settings-page"
        className="settings-page"
        role="region"
        aria-labelledby={`tab-${page.name}`}
        tabIndex={-1}
      >
        <h2>{t(page.title)}</h2>
        <Suspense>
          <page.Content />
        </Suspense>
      </div>
    </WindowFrame>
  );
}
