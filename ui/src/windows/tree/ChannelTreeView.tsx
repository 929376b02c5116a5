import './tree.css';
import { type MouseEvent, useRef } from 'react';
import { selectionModeOf } from '../../components/useRows';
import { run } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { showNodeMenu } from './nodeMenu';
import { rowHeight, TreeRowView } from './TreeRowView';
import { useDragging } from './useDragging';
import { useTreeRows } from './useTreeRows';

export function ChannelTreeView({ server }: { server: Server }) {
  const { tree, treeView } = server;
  const { selected, collapsed } = useStore(treeView);
  const shown = useTreeRows(server);
  const { rows, indexOf, choose, rowProps } = shown;
  const { target, line, events } = useDragging(server, shown);

  // The message field, if the user was writing before they clicked in the tree. It gets the focus back, so
  // that the next Enter sends the message.
  const writing = useRef<HTMLElement | null>(null);
  function goOnWriting(): void {
    writing.current?.focus({ preventScroll: true });
    writing.current = null;
  }

  const isOnArrow = ({ target }: MouseEvent) =>
    (target as Element).closest('[aria-expanded] .tree-toggle') !== null;

  function onClick(event: MouseEvent): void {
    goOnWriting();
    const index = indexOf(event);
    const row = rows[index];
    if (row && isOnArrow(event)) shown.setCollapsed(row.id, !collapsed.has(row.id));
    else if (row) choose(index, selectionModeOf(event));
  }

  function onDoubleClick(event: MouseEvent): void {
    const row = rows[indexOf(event)];
    if (row && !isOnArrow(event)) shown.activate(row.id, false);
  }

  function onContextMenu(event: MouseEvent): void {
    event.preventDefault();
    goOnWriting();
    const index = indexOf(event);
    const row = rows[index];
    if (!row) return;
    if (!selected.has(row.id)) choose(index, 'one');
    const menu = showNodeMenu(server, row.id, treeView.get().selected, {
      x: event.clientX,
      y: event.clientY,
    });
    // What the user has chosen must appear at once, as after a drop.
    run(menu.then((hasChosen) => hasChosen && shown.onDrop()));
  }

  return (
    <div
      className="channel-tree"
      role="tree"
      aria-label={t('tree.label')}
      aria-multiselectable
      {...shown.list}
      {...events}
      onPointerDownCapture={() => void (writing.current = document.querySelector('[data-unsent]:focus'))}
      onMouseDown={(event) => {
        // If the user was writing in the message field, a click on the tree's scroll bar does not take the
        // focus away from that field.
        if (writing.current && event.target === event.currentTarget) event.preventDefault();
      }}
      onDragEnd={() => {
        events.onDragEnd();
        goOnWriting();
      }}
      onClick={onClick}
      onDoubleClick={onDoubleClick}
      onContextMenu={onContextMenu}
    >
      {/* `role="group"` avoids a crash. Without it, the browser treats the tree as a table, and crashes when
          a screen reader requests its cells. */}
      <div role="group" style={{ position: 'relative', height: shown.height }}>
        {shown.drawn.map(({ index }) => {
          const { id, depth } = rows[index]!;
          return (
            <TreeRowView
              // The key includes the channel. So when a person changes the channel, React creates a new
              // element for them. If React moved the old element, it might also move the elements of other
              // people, and one of them could lose the focus.
              key={`${tree.get(id)?.parentId} ${id}`}
              connectionId={server.id}
              tree={tree}
              id={id}
              {...rowProps(index)}
              depth={depth}
              isSelected={selected.has(id)}
              isCollapsed={collapsed.has(id)}
              isDropTarget={target === id}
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
