import { openDialog } from '../stores/dialogs';
import { changeSettings, settings } from '../stores/settings';
import { Store, useStore } from '../stores/store';
import { t } from '../texts';

// Loading a web page or picture tells its server the user's IP address, and when they read the message. The
// server may belong to the author of that message. So nothing is loaded before the user asks for it.
const asked = new Store<ReadonlySet<string>>(new Set());

export function useWebConsent(url: string): boolean {
  const always = useStore(settings, ({ loadsPreviews }) => loadsPreviews);
  const isAsked = useStore(asked, (urls) => urls.has(url));
  return always || isAsked;
}

export function askForPreview(url: string): void {
  const load = () => asked.set(new Set([...asked.get(), url]));
  if (settings.get().previewsExplained) return load();
  const explained = { previewsExplained: true };
  openDialog({
    title: t('linkPreview.title'),
    isSecurityQuestion: true,
    text: t('linkPreview.explain', { host: new URL(url).host }),
    buttons: [
      { label: t('common.cancel') },
      { label: t('linkPreview.always'), run: () => changeSettings({ ...explained, loadsPreviews: true }) },
      {
        label: t('linkPreview.once'),
        kind: 'primary',
        run: () => {
          changeSettings(explained);
          load();
        },
      },
    ],
  });
}
