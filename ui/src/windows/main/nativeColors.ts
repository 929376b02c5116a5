import type { NativeColors } from '../../backend/app';
import { send } from '../../backend/backend';
import { colorReader } from '../../stores/colors';
import { settings } from '../../stores/settings';
import { colorScheme, theme } from '../../stores/theme';

// The theme's colours without transparency: the system's menus cannot be translucent.
function seenColors(): NativeColors {
  const seen = colorReader();
  return {
    background: seen('--kq-bg'),
    menu: seen('--tkq-menu-bg'),
    text: seen('--tkq-menu-text', '--tkq-menu-bg'),
    muted: seen('--tkq-menu-muted', '--tkq-menu-bg'),
    highlight: seen('--tkq-menu-hover', '--tkq-menu-bg'),
    onHighlight: seen('--tkq-menu-on-hover', '--tkq-menu-hover'),
  };
}

// Gives menus, dialogs and window frames of the system the colours of the pages.
export function startNativeColors(): void {
  let told = '';
  let toldTalk = '';
  const tell = () => {
    // The tray icon has this colour while the user is talking.
    const talk = colorReader()('--kq-accent-2');
    if (talk !== toldTalk) send('app:sync-talk-glow-color', { color: (toldTalk = talk) });
    const colors = { scheme: colorScheme(), ...(theme.get().id && { colors: seenColors() }) };
    if (told === JSON.stringify(colors)) return;
    told = JSON.stringify(colors);
    send('app:set-color-scheme', colors);
  };
  settings.subscribe(tell);
  theme.subscribe(tell);
  tell();
}
