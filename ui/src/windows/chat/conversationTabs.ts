import { closeConversation } from '../../actions/messages';
import type { Server } from '../../stores/servers';

export const tabId = (id: string): string => `chat-${id}`;

const pause = 5_000; // milliseconds
let closed: { server: Server; at: number } | null = null;

// Whoever closes one after the other may press the keys once more than there are, and then they mean the server. He is
// asked once.
export function isClosingConversations(server: Server): boolean {
  const isClosing = closed?.server === server && performance.now() - closed.at < pause;
  closed = null;
  return isClosing;
}

// Whoever closes it by a key goes on in the one that is then open, where he was: in the row of tabs, or writing.
export function closeOpenConversation(server: Server): void {
  const { state, wantsToWrite } = server.chat;
  const isOnTab = document.activeElement?.matches('[role=tab]');
  closeConversation(server, state.get().active);
  closed = { server, at: performance.now() };
  if (isOnTab) document.getElementById(tabId(state.get().active))?.focus();
  else wantsToWrite.set(true);
}
