import { chooseDesktopShortcuts } from '../../actions/hotkeys';
import { dismissNotice, showNotice } from '../../stores/dialogs';
import { settings } from '../../stores/settings';
import { voice } from '../../stores/voice';
import { t } from '../../texts';

// If the user refuses the desktop's shortcuts, their switch in the settings goes off. Otherwise the desktop
// would ask again at each start. A notice tells the user until they turn the switch on again.
export function followRefusedKeys(): void {
  const look = () => {
    if (!voice.get()?.desktopShortcutsRefused || !settings.get().desktopShortcuts) return;
    chooseDesktopShortcuts(false);
    const notice = showNotice(t('backgroundKeys.refused'), false, undefined, true);
    const forget = settings.subscribe(() => {
      if (!settings.get().desktopShortcuts) return;
      forget();
      dismissNotice(notice);
    });
  };
  voice.subscribe(look);
  look();
}
