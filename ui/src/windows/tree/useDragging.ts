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
const longestSlip = 250; // milliseconds

// People and files are dragged into channels, and channels to another place.
export function useDragging(server: Server, shown: ReturnType<typeof useTreeRows>) {
  const { tree } = server;
  const { rows, indexOf, choose, selectedWith, list } = shown;
  const [dropTarget, setDropTarget] = useState<string | null>(null);
  const [landing, setLanding] = useState<Landing | null>(null);
  const movingChannels = useRef<string[]>([]);
  const press = useRef<PointerEvent | null>(null);
  useEffect(followDrops, []);

  // So soon and so near nobody has aimed: it was a click.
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

  // People land in the channel they are dropped on, or in the one of the person they are dropped on. A file is not
  // meant for all who are with that person.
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
    list.onPointerMove(event); // the browser tells of no other movement meanwhile
    const { types } = event.dataTransfer;
    // Channels are moved within their own tree only.
    if (types.includes(channelsType) && movingChannels.current.length > 0) return onChannelsOver(event);
    if (!types.includes(peopleType) && !types.includes('Files')) return;
    const channel = channelAt(event);
    event.preventDefault(); // else the browser accepts a file for itself, and it is lost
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
      onDragEnter: onDragOver, // a quick hand lets go before it has moved on in there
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
