import './permissions.css';
import '../../components/sideList.css';
import { useMemo, useState } from 'react';
import { openDialog } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import { Store, useStore } from '../../stores/store';
import { t } from '../../texts';
import { channelPicks, foundPicks } from './channelPicks';
import { PickList, SearchField } from './PickList';

export type Chosen = Store<ReadonlySet<string>>;

interface ChannelListProps {
  server: Server;
  chosen: Chosen;
  isMany?: boolean;
  except?: string;
}

// The channels in the order of the tree, with a search field. If only one can be chosen, a search chooses the
// first match, so that typing and Enter suffice.
export function ChannelList({ server, chosen, isMany = false, except }: ChannelListProps) {
  const [search, setSearch] = useState('');
  const shape = useStore(server.tree.shape);
  const picks = useMemo(
    () => channelPicks(server, false).filter(({ id }) => id !== except),
    [server, shape, except],
  );
  const now = useStore(chosen);
  const pick = (id: string) => {
    const next = new Set(isMany ? now : []);
    if (!next.delete(id)) next.add(id);
    chosen.set(next);
  };
  const find = (text: string) => {
    setSearch(text);
    if (isMany) return;
    const [first] = text.trim() ? foundPicks(picks, text) : [];
    chosen.set(new Set(first ? [first.id] : []));
  };
  const found = foundPicks(picks, search, now);
  return (
    <div className="channel-list">
      <SearchField label={t('permissions.findChannel')} value={search} autoFocus onChange={find} />
      <PickList
        label={t('permissions.page.channel')}
        picks={found}
        chosen={isMany ? now : ([...now][0] ?? null)}
        onPick={pick}
      />
      {found.length === 0 && <p className="hint">{t('permissions.nothing')}</p>}
    </div>
  );
}

// The ids of the chosen channels, without channels that were deleted in the meantime.
export function chosenIn(server: Server, chosen: Chosen): string[] {
  const ids = [...chosen.get()].filter((id) => server.tree.get(id));
  if (ids.length === 0) throw new Error(t('permissions.chooseChannel'));
  return ids;
}

export function askChannel(
  server: Server,
  title: string,
  action: string,
  choose: (channelId: string) => void,
  except?: string,
): void {
  const chosen: Chosen = new Store<ReadonlySet<string>>(new Set());
  openDialog({
    title,
    content: <ChannelList server={server} chosen={chosen} except={except} />,
    buttons: [
      { label: t('common.cancel') },
      { label: action, kind: 'primary', run: () => choose(chosenIn(server, chosen)[0]!) },
    ],
  });
}
