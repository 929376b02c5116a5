import { announce } from '../../stores/dialogs';
import { connections, type Server } from '../../stores/servers';
import { namesText, t } from '../../texts';

// Announces to screen readers who enters or leaves the user's channel. Other users see this in the channel
// tree.
export function announceVisitors(): void {
  let leave = () => {};
  const follow = () => {
    leave();
    const server = connections.get().active;
    leave = server ? announceVisitorsOn(server) : () => {};
  };
  connections.subscribe(follow);
  follow();
}

function announceVisitorsOn({ tree }: Server): () => void {
  const look = () => {
    const channel = tree.self.get()?.parentId ?? '';
    const others = tree.clientsBelow(channel).filter(({ meta }) => !meta.isSelf);
    return { channel, names: new Map(others.map(({ id, name }) => [id, name])) };
  };
  let last = look();
  return tree.shape.subscribe(() => {
    const before = last;
    last = look();
    // the user has entered another channel, so do not announce the people there as new visitors
    if (last.channel !== before.channel) return;
    const missing = (from: Map<string, string>, others: Map<string, string>) =>
      [...from].filter(([id]) => !others.has(id)).map(([, name]) => name);
    const come = missing(last.names, before.names);
    const gone = missing(before.names, last.names);
    if (come.length > 0) announce(t('company.come', { names: namesText(come) }));
    if (gone.length > 0) announce(t('company.gone', { names: namesText(gone) }));
  });
}
