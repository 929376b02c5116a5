import { useEffect, useRef } from 'react';
import { useCalmRows } from '../../components/useCalmRows';
import { useStore } from '../../stores/store';
import type { Parts, Slots } from '../feature';
import { ShareButton, Sharing } from './Sharing';
import { Stage } from './Stage';
import { together } from './together';
import { broadcastsOf, watched } from './watched';
import { TogetherPart } from './WatchTogether';

function AboveChat({ server }: Slots['aboveChat']) {
  const box = useRef<HTMLDivElement>(null);
  const isWatching = useStore(watched, (all) =>
    all.some((each) => each.server === server && !each.isPoppedOut),
  );
  const hasJoined = useStore(together, (all) => all.some((each) => each.server === server && each.hasJoined));
  useEffect(() => {
    server.isWatching.set(isWatching || hasJoined);
    return () => server.isWatching.set(false);
  }, [server, isWatching || hasJoined]);
  // The list of streams is above the chat, so the chat moves when the list appears or disappears. While the
  // user moves the pointer over the chat or the list, the list does not change. Otherwise the next click
  // could hit the wrong place.
  const count = useStore(watched, (all) => all.filter((each) => each.server === server).length);
  const { rows, onPointerMove } = useCalmRows(useStore(broadcastsOf(server)), `${server.id} ${count}`);
  useEffect(() => {
    const middle = box.current!.parentElement!;
    middle.addEventListener('pointermove', onPointerMove);
    return () => middle.removeEventListener('pointermove', onPointerMove);
  }, []);
  const open = isWatching && hasJoined ? ' open both' : isWatching || hasJoined ? ' open' : '';
  return (
    <div ref={box} className={`stages${open}`}>
      <Stage server={server} broadcasts={rows} />
      <TogetherPart server={server} />
    </div>
  );
}

export default { aboveChat: AboveChat, voiceButton: ShareButton, voiceNote: Sharing } satisfies Parts;
