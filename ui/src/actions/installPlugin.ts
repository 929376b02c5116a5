import { errorText, type Failure, request } from '../backend/backend';
import { openDialog } from '../stores/dialogs';
import { t } from '../texts';

type Source = { path: string } | { catalogId: string; downloadUrl: string };

// A plugin gets all that another has stored by bearing its id, and anybody can write that into his own.
export async function installPlugin(source: Source): Promise<void> {
  const install = (replaces: string) =>
    'path' in source
      ? request('plugins:install', { ...source, replaces })
      : request('plugins:install-from-url', { ...source, replaces });
  try {
    await install('');
  } catch (error) {
    const { kind, words } = error as Failure;
    if (kind !== 'plugin-replaces' || typeof words === 'string') throw error;
    if (await askToReplace(errorText(error))) await install(String(words.values.id));
  }
}

const askToReplace = (text: string): Promise<boolean> =>
  new Promise((answer) =>
    openDialog({
      title: t('plugins.replaceTitle'),
      text,
      isPlain: true,
      dismissed: () => answer(false),
      buttons: [
        { label: t('common.cancel'), run: () => answer(false) },
        { label: t('plugins.replace'), kind: 'danger', run: () => answer(true) },
      ],
    }),
  );
