import { oneByOne } from '../../actions/oneByOne';
import { errorKind } from '../../backend/backend';
import { openDialog } from '../../stores/dialogs';
import { namesText, t } from '../../texts';
import { Facts } from './Facts';

interface Removal<T> {
  items: T[];
  nameOf: (item: T) => string;
  title: string;
  text?: string;
  facts?: [string, string][]; // in place of the names, where those say too little
  confirm?: string;
  remove: (item: T) => Promise<unknown>;
  after: () => unknown; // also when some of it has failed
}

// Somebody else may have taken it away, and a ban or a key may end, while the question is open.
const gone = ['nothing-there', 'privilege-key', 'person-unknown'];

// Names all that will go, and takes away just that.
export function askRemoval<T>(removal: Removal<T>): void {
  const { items, nameOf, title, text, facts, confirm = t('common.delete'), remove, after } = removal;
  const removeAll = oneByOne(items, nameOf, (item) =>
    remove(item).catch((error: unknown) => {
      if (!gone.includes(errorKind(error))) throw error;
    }),
  );
  openDialog({
    title,
    text: [
      ...(items.length > 1 && !facts ? [namesText(items.map(nameOf))] : []),
      ...(text ? [text] : []),
    ].join('\n\n'),
    about: facts && <Facts facts={facts} />,
    buttons: [
      { label: t('common.cancel') },
      { label: confirm, kind: 'danger', run: () => removeAll().finally(() => void after()) },
    ],
  });
}
