import './tree.css';
import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual';
import {
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { showNodeMenu } from './nodeMenu';
import { moveChannels } from '../../actions/channels';
import { joinChannel, moveClients, openPrivateChat, showDetails } from '../../actions/people';
import { followDrops } from '../../actions/files/droppedPaths';
import { dropInto } from '../../actions/files/fileBrowser';
import {
  channelsAmong,
  type Landing,
  landingAfter,
  landingAt,
  lineOf,
  type Step,
} from '../../stores/channelMoves';
import { rootId, visibleRows } from '../../stores/channelTree';
import { run } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { findByName, selectRange, stillSelected } from './treeKeys';
import { useCalmRows } from '../../components/useCalmRows';
import { shiftAbove } from './calmRows';
import { rowHeight, rowId, TreeRowView } from './TreeRowView';

const dragType = 'application/x-kq-people';
const channelDragType = 'application/x-kq-channels';

export function ChannelTreeView({ server }: { server: Server }) {
  const { tree } = server;
  const shape = useStore(tree.shape);
  const { selected, collapsed, current } = useStore(server.treeView);
  const scroller = useRef<HTMLDivElement>(null);
  const wanted = useMemo(() => visibleRows(tree, collapsed), [tree, shape, collapsed]);
  const ownChannel = useStore(tree.self, (self) => self?.parentId);
  const { rows, onPointerMove } = useCalmRows(wanted, `${ownChannel} ${[...collapsed].join()}`);
  // What is in sight stands still when somebody comes or goes above it.
  const drawn = useRef(rows);
  useLayoutEffect(() => {
    const box = scroller.current!;
    const first = Math.ceil(box.scrollTop / rowHeight);
    if (first > 0 && drawn.current !== rows)
      box.scrollTop += shiftAbove(drawn.current, rows, first) * rowHeight;
    drawn.current = rows;
  }, [rows]);
  const [dropTarget, setDropTarget] = useState<string | null>(null);
  const [landing, setLanding] = useState<Landing | null>(null);
  const movingChannels = useRef<string[]>([]);
  const isMovedByKey = useRef(false);
  const [focused, setFocused] = useState(false);
  const anchor = useRef(0);
  const typed = useRef({ text: '', at: 0 });
  useEffect(followDrops, []);

  const found = rows.findIndex(({ id }) => id === current);
  // Who moves by keys goes on from the same place when the person there has left.
  const place = useRef(0);
  if (found >= 0) place.current = found;
  const at = Math.max(0, Math.min(place.current, rows.length - 1));
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => rowHeight,
    getItemKey: (i) => rows[i]!.id,
    overscan: 8,
    // A screen reader stays at the row of the keys, also when it is out of sight.
    rangeExtractor: (range) => {
      const drawn = defaultRangeExtractor(range);
      return rows.length === 0 || drawn.includes(at) ? drawn : [...drawn, at];
    },
  });

  // The user's own place is what he looks for first; whoever comes back from another tab finds his row again.
  const own = useStore(tree.self, (self) => self?.id);
  useEffect(() => {
    if (!own) return;
    const wanted = current && tree.get(current) ? current : own;
    if (wanted !== current) server.treeView.change({ current: own, selected: new Set([own]) });
    anchor.current = Math.max(
      0,
      rows.findIndex(({ id }) => id === wanted),
    );
    virtualizer.scrollToIndex(anchor.current, { align: 'center' });
  }, [own]);

  // Whoever has his place now keeps the keys: those who come and go above must not carry them on.
  useEffect(() => {
    const last = server.treeView.get().current;
    const next = rows[at]?.id;
    if (own && last && next && !tree.get(last)) server.treeView.change({ current: next });
  }, [rows]);

  // Whoever finds himself in another channel sees it. Who went there by keys has it before him, and goes on from there.
  const joinsByKey = useRef(false);
  const lastChannel = useRef(ownChannel);
  useEffect(() => {
    const last = lastChannel.current;
    lastChannel.current = ownChannel;
    if (own && last && ownChannel && last !== ownChannel && !joinsByKey.current) server.reveal(own, false);
    joinsByKey.current = false;
  }, [ownChannel]);

  const rowsNow = useRef(rows);
  rowsNow.current = rows;
  useEffect(
    () =>
      server.shown.subscribe(() =>
        setTimeout(() => {
          const wanted = server.shown.get();
          const row = rowsNow.current.findIndex(({ id }) => id === wanted?.id);
          if (row >= 0) virtualizer.scrollToIndex(row, { align: wanted?.takesFocus ? 'center' : 'auto' });
          if (wanted?.takesFocus) scroller.current?.focus();
        }),
      ),
    [server],
  );

  const homes = useRef<ReadonlyMap<string, string>>(new Map());
  useEffect(() => {
    const { startIndex = 0, endIndex = Infinity } = virtualizer.range ?? {};
    const next = stillSelected(tree, rows, selected, homes.current, [startIndex, endIndex]);
    homes.current = new Map([...next].map((id) => [id, tree.client(id)?.parentId ?? '']));
    if (next !== selected) server.treeView.change({ selected: next });
  }, [rows, selected]);

  useEffect(() => {
    if (isMovedByKey.current) virtualizer.scrollToIndex(at, { align: 'auto' });
    isMovedByKey.current = false;
  }, [at]);

  const selectedWith = (id: string) => (selected.has(id) ? selected : new Set([id]));

  function moveByKey(id: string, step: Step): void {
    const channels = channelsAmong(tree, selectedWith(id));
    const wanted = landingAfter(tree, channels, step);
    isMovedByKey.current = wanted !== null;
    if (wanted) moveChannels(server, channels, wanted);
  }

  function select(index: number, how: 'one' | 'range' | 'toggle'): void {
    const row = rows[index];
    if (!row) return;
    let next = new Set([row.id]);
    if (how === 'range') next = selectRange(tree, rows, anchor.current, index);
    else if (how === 'toggle' && row.id !== rootId) {
      const isPerson = Boolean(tree.client(row.id));
      next = new Set([...selected].filter((id) => id !== rootId && Boolean(tree.client(id)) === isPerson));
      if (!next.delete(row.id)) next.add(row.id);
    }
    if (how !== 'range') anchor.current = index;
    server.treeView.change({ current: row.id, selected: next });
    showDetails(server, row.id);
    virtualizer.scrollToIndex(index, { align: 'auto' });
  }

  function setCollapsed(id: string, on: boolean): void {
    const next = new Set(collapsed);
    if (on) next.add(id);
    else next.delete(id);
    server.treeView.change({ collapsed: next });
  }

  function activate(id: string, byKey: boolean): void {
    const client = tree.client(id);
    joinsByKey.current = byKey && !client;
    if (client) openPrivateChat(server, client);
    else if (tree.channel(id) && !tree.channel(id)!.flags.includes('spacer')) joinChannel(server, id);
  }

  function onKeyDown(event: KeyboardEvent): void {
    const { key, shiftKey, ctrlKey } = event;
    const row = rows[at];
    if (!row) return;
    const node = tree.get(row.id);
    const open = node && 'children' in node && node.children.length > 0 && !collapsed.has(row.id);
    const page = Math.max(1, Math.floor((scroller.current?.clientHeight ?? 0) / rowHeight) - 1);
    const steps: Record<string, number> = {
      ArrowDown: at + 1,
      ArrowUp: at - 1,
      PageDown: at + page,
      PageUp: at - page,
      Home: 0,
      End: rows.length - 1,
    };
    const rtl = document.documentElement.dir === 'rtl';
    const moves: Record<string, Step> = {
      ArrowUp: 'up',
      ArrowDown: 'down',
      ArrowLeft: rtl ? 'in' : 'out',
      ArrowRight: rtl ? 'out' : 'in',
    };
    if (event.altKey && key in moves) {
      if (tree.channel(row.id)) moveByKey(row.id, moves[key]!);
    } else if (key in steps) {
      select(Math.min(rows.length - 1, Math.max(0, steps[key]!)), shiftKey ? 'range' : 'one');
    } else if (key === (rtl ? 'ArrowRight' : 'ArrowLeft')) {
      if (open) setCollapsed(row.id, true);
      else
        select(
          rows.findIndex(({ id }) => id === node?.parentId),
          'one',
        );
    } else if (key === (rtl ? 'ArrowLeft' : 'ArrowRight')) {
      if (collapsed.has(row.id)) setCollapsed(row.id, false);
      else if (open) select(at + 1, 'one');
    } else if (key === 'Enter') {
      activate(row.id, true);
    } else if (key === ' ' && ctrlKey) {
      select(at, 'toggle');
    } else if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) {
      const box = document.getElementById(rowId(row.id))?.getBoundingClientRect();
      if (box) run(showNodeMenu(server, row.id, selected, { x: box.left + 24, y: box.bottom }));
    } else if (key.length === 1 && !ctrlKey && !event.altKey && !event.metaKey) {
      const recent = event.timeStamp - typed.current.at < 800;
      typed.current = { text: recent ? typed.current.text + key : key, at: event.timeStamp };
      select(findByName(tree, rows, at, typed.current.text), 'one');
    } else {
      return;
    }
    event.preventDefault();
  }

  const rowAt = ({ target }: { target: EventTarget }): number =>
    Number((target as Element).closest<HTMLElement>('.tree-row')?.dataset.index ?? -1);

  const isOnArrow = ({ target }: MouseEvent) =>
    (target as Element).closest('[aria-expanded] .tree-toggle') !== null;

  function onClick(event: MouseEvent): void {
    const index = rowAt(event);
    if (index < 0) return;
    if (isOnArrow(event)) {
      const { id } = rows[index]!;
      setCollapsed(id, !collapsed.has(id));
    } else {
      select(index, event.shiftKey ? 'range' : event.ctrlKey ? 'toggle' : 'one');
    }
  }

  function onDoubleClick(event: MouseEvent): void {
    const row = rows[rowAt(event)];
    if (row && !isOnArrow(event)) activate(row.id, false);
  }

  function onContextMenu(event: MouseEvent): void {
    event.preventDefault();
    const index = rowAt(event);
    if (index < 0) return;
    const { id } = rows[index]!;
    if (!selected.has(id)) select(index, 'one');
    run(showNodeMenu(server, id, server.treeView.get().selected, { x: event.clientX, y: event.clientY }));
  }

  function onDragStart(event: DragEvent): void {
    const index = rowAt(event);
    const id = rows[index]?.id ?? '';
    if (!tree.client(id) && !tree.channel(id)) return event.preventDefault();
    if (!selected.has(id)) select(index, 'one');
    const dragged = selectedWith(id);
    movingChannels.current = tree.channel(id) ? channelsAmong(tree, dragged) : [];
    if (tree.channel(id)) event.dataTransfer.setData(channelDragType, movingChannels.current.join());
    else
      event.dataTransfer.setData(dragType, JSON.stringify([...dragged].filter((each) => tree.client(each))));
    event.dataTransfer.effectAllowed = 'move';
    showDragged(event, movingChannels.current.length > 0 ? movingChannels.current : [...dragged]);
  }

  // Names beside the pointer: a picture of the row would hide where it will land.
  function showDragged(event: DragEvent, ids: string[]): void {
    const label = document.createElement('div');
    label.className = 'drag-label';
    const names = ids.map((each) => tree.get(each)?.name).join(', ');
    label.textContent = ids.length > 1 ? `${ids.length}: ${names}` : names;
    document.body.append(label);
    label.style.width = `${Math.ceil(label.getBoundingClientRect().width)}px`; // or it gets a white edge
    event.dataTransfer.setDragImage(label, -16, -12);
    setTimeout(() => label.remove());
  }

  // People land in the channel they are dropped on, or in the one of the person they are dropped on.
  function channelAt(event: DragEvent): string | null {
    const id = rows[rowAt(event)]?.id ?? '';
    const channel = tree.client(id)?.parentId ?? id;
    return tree.channel(channel) && !tree.channel(channel)!.flags.includes('spacer') ? channel : null;
  }

  function onChannelsOver(event: DragEvent): void {
    const index = rowAt(event);
    const box = (event.target as Element).closest('.tree-row')?.getBoundingClientRect();
    const part = box ? (event.clientY - box.top) / box.height : 0;
    const moving = new Set(movingChannels.current);
    const next = landingAt(tree, rows, moving, index < 0 ? rows.length : index, part);
    if (next) event.preventDefault();
    setLanding((now) => (now?.target === next?.target && now?.mode === next?.mode ? now : next));
  }

  function endDrag(): void {
    setDropTarget(null);
    setLanding(null);
  }

  function onDragOver(event: DragEvent): void {
    // Channels are moved within their own tree only.
    if (event.dataTransfer.types.includes(channelDragType) && movingChannels.current.length > 0)
      return onChannelsOver(event);
    const { types } = event.dataTransfer;
    if (!types.includes(dragType) && !types.includes('Files')) return;
    const channel = channelAt(event);
    if (channel) event.preventDefault();
    setDropTarget(channel);
  }

  function onDrop(event: DragEvent): void {
    endDrag();
    if (landing) {
      event.preventDefault();
      return moveChannels(server, movingChannels.current, landing);
    }
    const channel = channelAt(event);
    if (!channel) return;
    event.preventDefault();
    const files = [...event.dataTransfer.files];
    if (files.length > 0) return run(dropInto(server, channel, files));
    const ids = JSON.parse(event.dataTransfer.getData(dragType)) as string[];
    moveClients(
      server,
      ids.map((id) => tree.client(id)).filter((each) => each !== undefined),
      channel,
    );
  }

  const line = landing && lineOf(rows, landing);
  return (
    <div
      ref={scroller}
      className="channel-tree"
      role="tree"
      tabIndex={0}
      aria-label={t('tree.label')}
      aria-multiselectable
      aria-activedescendant={rows[at] && rowId(rows[at].id)}
      onKeyDown={onKeyDown}
      onPointerMove={onPointerMove}
      onFocus={() => setFocused(true)}
      onBlur={() => setFocused(false)}
      onClick={onClick}
      onDoubleClick={onDoubleClick}
      onContextMenu={onContextMenu}
      onDragStart={onDragStart}
      onDragOver={onDragOver}
      onDragLeave={endDrag}
      onDragEnd={() => {
        endDrag();
        movingChannels.current = [];
      }}
      onDrop={onDrop}
    >
      <div role="none" style={{ position: 'relative', height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, key }) => {
          const { id, depth } = rows[index]!;
          return (
            <TreeRowView
              key={key}
              connectionId={server.id}
              tree={tree}
              id={id}
              index={index}
              depth={depth}
              isSelected={selected.has(id)}
              isCurrent={focused && index === at}
              isCollapsed={collapsed.has(id)}
              isDropTarget={dropTarget === id || (landing?.mode === 'into' && landing.target === id)}
            />
          );
        })}
        {line && (
          <div
            className="drop-line"
            style={{ top: line.index * rowHeight, marginInlineStart: 6 + line.depth * 14 }}
          />
        )}
      </div>
    </div>
  );
}
