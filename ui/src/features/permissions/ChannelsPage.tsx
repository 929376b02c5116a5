import { Hash } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { channelNumber, channelPicks, foundPicks } from './channelPicks';
import type { Editing } from './editing';
import { Gone, bestMatch, PickList, SearchField } from './PickList';
import { ValuesPane } from './ValuesPane';

export function ChannelsPage({ editing }: { editing: Editing }) {
  const { server, pages, params } = editing;
  const values = pages.channel;
  const shape = useStore(server.tree.shape);
  const [search, setSearch] = useState('');
  const id = useStore(values.held, (held) =>
    held && 'channelId' in held.subject ? held.subject.channelId : null,
  );
  const channels = useMemo(() => channelPicks(server), [server, shape]);
  const show = (nodeId: string) =>
    values.show(
      { kind: 'channel', channelId: channelNumber(nodeId) },
      server.tree.channel(nodeId)?.name ?? '',
    );
  const found = foundPicks(channels, search);
  const chosen = channels.find((channel) => channelNumber(channel.id) === id);

  const wanted = params.get('tab') === 'channel' ? params.get('channelId') : null;
  const first = wanted ? channels.find((channel) => channel.id === wanted) : channels[0];
  useEffect(() => {
    if (id === null && first) show(first.id); // selects a channel when the page opens
  }, [channels, id]);
  const name = useRef(values.held.get()?.name);
  if (chosen) name.current = chosen.name;

  return (
    <>
      <div className="side-list">
        <SearchField
          label={t('permissions.findChannel')}
          value={search}
          onChange={setSearch}
          onEnter={() => {
            const meant = search.trim() && bestMatch(search, found);
            if (meant) show(meant.id);
          }}
        />
        <PickList
          label={t('permissions.page.channel')}
          picks={found}
          chosen={chosen?.id ?? null}
          onPick={show}
        />
      </div>
      {channels.length > 0 && !chosen && (id !== null || !first) && <Gone name={name.current} />}
      {chosen && (
        <section className="editor" aria-label={chosen.name}>
          <header className="permission-head">
            <Hash size={15} aria-hidden />
            <h2 title={chosen.name} dir="auto">
              {chosen.name}
            </h2>
          </header>
          <ValuesPane editing={editing} values={values} />
        </section>
      )}
    </>
  );
}
