import { quietly, request } from '../../backend/backend';
import { openDialog } from '../../stores/dialogs';
import { withoutControls, t, type TextKey } from '../../texts';
import type { Plugin } from './channels';

const words = new Map<string, TextKey>([
  ['connection.read', 'plugins.right.connection.read'],
  ['connection.move', 'plugins.right.connection.move'],
  ['connection.nickname', 'plugins.right.connection.nickname'],
  ['voice.volume', 'plugins.right.voice.volume'],
  ['voice.spatial', 'plugins.right.voice.spatial'],
  ['voice.whisper', 'plugins.right.voice.whisper'],
  ['voice.sound', 'plugins.right.voice.sound'],
  ['events.talk', 'plugins.right.events.talk'],
  ['events.mute', 'plugins.right.events.mute'],
  ['events.connection', 'plugins.right.events.connection'],
]);

// Returns the texts that explain a plugin's permissions to the user. Unknown permissions are left out,
// because their names come from the plugin: it could use them to show its own text in this program's dialog.
const rightsIn = (permissions: string[]): TextKey[] => [
  ...new Set(permissions.flatMap((each) => words.get(each.trim()) ?? [])),
];

interface RightsProps {
  title?: string;
  permissions: string[];
  isNew?: boolean; // true = the user has accepted other permissions before, and these are new
}

function Rights({ title, permissions, isNew }: RightsProps) {
  const rights = rightsIn(permissions);
  return (
    <div className="plugin-rights">
      {title && rights.length > 0 && <p>{title}</p>}
      <ul>
        {rights.map((each) => (
          <li key={each}>{t(each)}</li>
        ))}
      </ul>
      {!isNew && <p>{t('plugins.everyone')}</p>}
    </div>
  );
}

// Asks the user before a plugin starts for the first time, or when it wants more rights than they have agreed
// to.
export function askToTurnOn(plugin: Plugin, turnOn: () => void): void {
  const { permissions, newPermissions = [] } = plugin;
  const name = withoutControls(plugin.name);
  const isKnown = rightsIn(newPermissions).length < rightsIn(permissions).length;
  openDialog({
    title: t(isKnown ? 'plugins.newTitle' : 'plugins.firstTitle', { name }),
    isSecurityQuestion: true,
    content: isKnown ? (
      <Rights title={t('plugins.isNew')} permissions={newPermissions} isNew />
    ) : (
      <>
        <Rights title={t('plugins.mayDo')} permissions={newPermissions} />
        <p>{t('plugins.trust')}</p>
      </>
    ),
    buttons: [
      { label: t('common.cancel') },
      { label: t(isKnown ? 'plugins.agree' : 'plugins.turnOn'), kind: 'primary', run: turnOn },
    ],
  });
}

// by plugin id: a function that tells whether the dialog about this plugin is still open
const questions = new Map<string, () => boolean>();

// Asks whether a plugin may receive the digits of the numeric keypad. The dialog appears while the user may
// be typing, so they can only agree by a click.
export function askAboutDigits(plugins: Plugin[]): void {
  for (const { id, name, wantsDigits } of plugins) {
    if (!wantsDigits || questions.get(id)?.()) continue;
    const answer = (allowed: boolean) => request('plugins:answer-digits', { id, allowed });
    const question = openDialog({
      title: t('plugins.digitsTitle', { name: withoutControls(name) }),
      text: t('plugins.digitsText'),
      isUnasked: true,
      isSecurityQuestion: true,
      buttons: [
        { label: t('common.cancel'), run: () => answer(false) },
        { label: t('plugins.agree'), run: () => answer(true) },
      ],
      dismissed: () => quietly(answer(false)),
    });
    questions.set(id, question);
  }
}

export function showRights({ name, permissions }: Plugin): void {
  openDialog({
    title: `${t('plugins.rights')}: ${withoutControls(name)}`,
    isSecurityQuestion: true,
    content: <Rights permissions={permissions} />,
    buttons: [{ label: t('common.close'), kind: 'primary' }],
  });
}
