import { useEffect } from 'react';
import { useStore } from '../../stores/store';
import type { Parts, Places } from '../feature';
import { ShareButton, Sharing } from './Sharing';
import { Stage } from './Stage';
import { together } from './together';
import { watched } from './watched';
import { TogetherPart } from './WatchTogether';

function AboveChat({ server }: Places['aboveChat']) {
  const isWatching = useStore(watched, (all) => all.some((each) => each.server === server && !each.isApart));
  const hasJoined = useStore(together, (all) => all.some((each) => each.server === server && each.hasJoined));
  useEffect(() => {
    server.isWatching.set(isWatching || hasJoined);
    return () => server.isWatching.set(false);
  }, [server, isWatching || hasJoined]);
  const open = isWatching && hasJoined ? ' open both' : isWatching || hasJoined ? ' open' : '';
  return (
    <div className={`stages${open}`}>
      <Stage server={server} />
      <TogetherPart server={server} />
    </div>
  );
}

export default { aboveChat: AboveChat, voiceButton: ShareButton, voiceNote: Sharing } satisfies Parts;
