import { announce } from '../../stores/dialogs';
import { connections, type Server } from '../../stores/servers';
import { watchCrowds } from '../../stores/watchCrowds';
import { namesText, t } from '../../texts';

// Announces to screen readers who enters or leaves the user's channel. Other users see this in the channel
// tree. Where people come and go all the time, only the first ones are announced.
export function announceVisitors(): void {
  const isTooMuch = watchCrowds();
  let leave = () => {};
  const follow = () => {
    leave();
    const server = connections.get().active;
    leave = server ? announceVisitorsOn(server, isTooMuch) : () => {};
  };
  connections.subscribe(follow);
  follow();
}

function announceVisitorsOn({ id, tree }: Server, isTooMuch: (kind: string) => boolean): () => void {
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
    const tell = (key: 'company.come' | 'company.gone', names: string[]) => {
      if (names.length > 0 && !isTooMuch(`${key} ${id} ${last.channel}`))
        announce(t(key, { names: namesText(names) }));
    };
    tell('company.come', missing(last.names, before.names));
    tell('company.gone', missing(before.names, last.names));
  });
}
