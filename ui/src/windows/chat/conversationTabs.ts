import { closeConversation } from '../../actions/messages';
import type { Server } from '../../stores/servers';

export const tabId = (id: string): string => `chat-${id}`;

const pause = 5_000; // milliseconds after which another press is no mistake
let closed: { server: Server; at: number } | null = null;

// A user who closes several conversations with the keyboard may press the keys once too often, and the last
// press would leave the server. So this tells, once, that the user has just closed a conversation, and the
// program asks first.
export function isClosingConversations(server: Server): boolean {
  const isClosing = closed?.server === server && performance.now() - closed.at < pause;
  closed = null;
  return isClosing;
}

// For closing the open conversation with the keyboard. The focus moves to the conversation that is open then:
// to its tab if it was on the tabs, otherwise to its message field.
export function closeOpenConversation(server: Server): void {
  const { state, wantsToWrite } = server.chat;
  const isOnTab = document.activeElement?.matches('[role=tab]');
  closeConversation(server, state.get().active);
  closed = { server, at: performance.now() };
  if (isOnTab) document.getElementById(tabId(state.get().active))?.focus();
  else wantsToWrite.set(true);
}
