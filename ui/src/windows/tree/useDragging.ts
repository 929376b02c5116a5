import { type DragEvent, type PointerEvent, useEffect, useRef, useState } from 'react';
import { moveChannels } from '../../actions/channels';
import { followDrops } from '../../actions/files/droppedPaths';
import { dropInto } from '../../actions/files/fileBrowser';
import { moveClients } from '../../actions/people';
import { channelsAmong, type Landing, landingAt, lineOf } from '../../stores/channelMoves';
import { run } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import { rowHeight } from './TreeRowView';
import type { useTreeRows } from './useTreeRows';

const peopleType = 'application/x-kq-people';
const channelsType = 'application/x-kq-channels';
const longestSlip = 250; // milliseconds; a shorter drag may be a click

// Drag and drop in the tree: people and files go into channels, and channels to another place.
export function useDragging(server: Server, shown: ReturnType<typeof useTreeRows>) {
  const { tree } = server;
  const { rows, indexOf, choose, selectedWith, list } = shown;
  const [dropTarget, setDropTarget] = useState<string | null>(null);
  const [landing, setLanding] = useState<Landing | null>(null);
  const movingChannels = useRef<string[]>([]);
  const press = useRef<PointerEvent | null>(null);
  useEffect(followDrops, []);

  // Whether a drag was so short that the user probably wanted to click.
  function hasSlipped({ timeStamp, clientX, clientY }: DragEvent): boolean {
    const start = press.current;
    return (
      start !== null &&
      timeStamp - start.timeStamp < longestSlip &&
      Math.hypot(clientX - start.clientX, clientY - start.clientY) < rowHeight
    );
  }

  function onDragStart(event: DragEvent): void {
    const index = indexOf(event);
    const id = rows[index]?.id ?? '';
    if (!tree.client(id) && !tree.channel(id)) return event.preventDefault();
    const dragged = selectedWith(id);
    if (dragged !== server.treeView.get().selected) choose(index, 'one');
    movingChannels.current = tree.channel(id) ? channelsAmong(tree, dragged) : [];
    if (tree.channel(id)) event.dataTransfer.setData(channelsType, movingChannels.current.join());
    else
      event.dataTransfer.setData(
        peopleType,
        JSON.stringify([...dragged].filter((each) => tree.client(each))),
      );
    event.dataTransfer.effectAllowed = 'move';
    showDragged(event, movingChannels.current.length > 0 ? movingChannels.current : [...dragged]);
  }

  // Shows the dragged names beside the pointer. By default the browser would show a picture of the row, which
  // hides the place where the user wants to drop it.
  function showDragged(event: DragEvent, ids: string[]): void {
    const label = document.createElement('div');
    label.className = 'drag-label';
    const names = ids.map((each) => tree.get(each)?.name).join(', ');
    label.textContent = ids.length > 1 ? `${ids.length}: ${names}` : names;
    document.body.append(label);
    // The width is rounded up, because a fraction of a pixel would give the label a white edge.
    label.style.width = `${Math.ceil(label.getBoundingClientRect().width)}px`;
    event.dataTransfer.setDragImage(label, -16, -12);
    setTimeout(() => label.remove());
  }

  // The channel into which people or files would be dropped. If people are dropped on a person, this is that
  // person's channel. Files cannot be dropped on a person, because everybody in the channel would get them.
  function channelAt(event: DragEvent): string | null {
    const id = rows[indexOf(event)]?.id ?? '';
    const channel = (event.dataTransfer.types.includes(peopleType) && tree.client(id)?.parentId) || id;
    return tree.channel(channel) && !tree.channel(channel)!.flags.includes('spacer') ? channel : null;
  }

  function onChannelsOver(event: DragEvent): void {
    const index = indexOf(event);
    const box = (event.target as Element).closest('.tree-row')?.getBoundingClientRect();
    const part = box ? (event.clientY - box.top) / box.height : 0;
    const moving = new Set(movingChannels.current);
    const next = landingAt(tree, rows, moving, index < 0 ? rows.length : index, part);
    if (next) event.preventDefault();
    setLanding((now) => (now?.target === next?.target && now?.mode === next?.mode ? now : next));
  }

  function onDragOver(event: DragEvent): void {
    list.onPointerMove(event); // during a drag the browser sends no `pointermove` events
    const { types } = event.dataTransfer;
    // Channels can only be moved within the same tree, not to another window.
    if (types.includes(channelsType) && movingChannels.current.length > 0) return onChannelsOver(event);
    if (!types.includes(peopleType) && !types.includes('Files')) return;
    const channel = channelAt(event);
    event.preventDefault(); // otherwise the browser would open the dropped file
    if (!channel) event.dataTransfer.dropEffect = 'none';
    setDropTarget(channel);
  }

  function endDrag(): void {
    setDropTarget(null);
    setLanding(null);
  }

  function onDrop(event: DragEvent): void {
    endDrag();
    shown.onDrop();
    if (hasSlipped(event)) return event.preventDefault();
    if (landing) {
      event.preventDefault();
      return moveChannels(server, movingChannels.current, landing);
    }
    const channel = channelAt(event);
    if (!channel) return;
    event.preventDefault();
    const files = [...event.dataTransfer.files];
    if (files.length > 0) return run(dropInto(server, channel, files));
    const ids = JSON.parse(event.dataTransfer.getData(peopleType)) as string[];
    moveClients(
      server,
      ids.map((id) => tree.client(id)).filter((each) => each !== undefined),
      channel,
    );
  }

  return {
    target: landing?.mode === 'into' ? landing.target : dropTarget,
    line: landing && lineOf(rows, landing),
    events: {
      onPointerDown: (event: PointerEvent) => void (press.current = event),
      onDragStart,
      onDragEnter: onDragOver, // if the user drops quickly, the browser may send no `dragover`
      onDragOver,
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        if (!currentTarget.contains(relatedTarget as Node | null)) endDrag();
      },
      onDragEnd() {
        endDrag();
        movingChannels.current = [];
      },
      onDrop,
    },
  };
}
