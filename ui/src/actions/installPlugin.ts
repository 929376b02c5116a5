import { errorText, type Failure, request } from '../backend/backend';
import { openDialog } from '../stores/dialogs';
import { t } from '../texts';

type Source = { path: string } | { catalogId: string; downloadUrl: string };

// Installs a plugin. If it has the same id as an installed plugin, it replaces that plugin and gets all data
// that it has stored. Anybody can write any id into their plugin, so the user is asked first.
export async function installPlugin(source: Source): Promise<void> {
  const replaces = '';
  await (
    'path' in source
      ? request('plugins:install', { ...source, replaces })
      : request('plugins:install-from-url', { ...source, replaces })
  ).catch(askFirst);
}

async function askFirst(error: unknown): Promise<void> {
  const { kind, words } = error as Failure;
  if (kind !== 'plugin-replaces' || typeof words === 'string') throw error;
  const { id, question } = words.values as Record<string, string>;
  const replaces = (await askToReplace(errorText(error))) ? id : undefined;
  await request('plugins:install-asked', { question: question!, replaces }).catch(askFirst);
}

const askToReplace = (text: string): Promise<boolean> =>
  new Promise((answer) =>
    openDialog({
      title: t('plugins.replaceTitle'),
      text,
      isSecurityQuestion: true,
      dismissed: () => answer(false),
      buttons: [
        { label: t('common.cancel'), run: () => answer(false) },
        { label: t('plugins.replace'), kind: 'danger', run: () => answer(true) },
      ],
    }),
  );
