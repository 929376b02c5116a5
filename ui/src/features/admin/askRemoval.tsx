import { oneByOne } from '../../actions/oneByOne';
import { errorKind } from '../../backend/backend';
import { openDialog } from '../../stores/dialogs';
import { namesText, t } from '../../texts';
import { FactGrid } from './FactGrid';

interface Removal<T> {
  items: T[];
  nameOf: (item: T) => string;
  title: string;
  text?: string;
  facts?: [string, string][]; // details for the dialog, if the names of the items are not enough
  confirm?: string;
  remove: (item: T) => Promise<unknown>;
  after: () => unknown; // called at the end, even if some items could not be removed
}

// Errors that mean that an item no longer exists. While the dialog is open, another user may remove the item,
// or it may expire.
const gone = ['nothing-there', 'privilege-key', 'person-unknown'];

// Asks for confirmation before items are removed. The dialog names all these items, and nothing else is
// removed.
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
    about: facts && <FactGrid facts={facts} />,
    buttons: [
      { label: t('common.cancel') },
      { label: confirm, kind: 'danger', run: () => removeAll().finally(() => void after()) },
    ],
  });
}
