import { closeConversation } from '../../actions/messages';
import type { Server } from '../../stores/servers';

export const tabId = (id: string): string => `chat-${id}`;

// Milliseconds. If the user presses the shortcut for closing a conversation again within this time, it may be
// a mistake.
const pause = 5_000;
let closed: { server: Server; at: number } | null = null;

// Whether the user has closed a private conversation with the keyboard in the last few seconds. If no private
// conversation is open, the same shortcut disconnects from the server. The user may have pressed it once too
// often, so the program asks them before it disconnects.
export function isClosingConversations(server: Server): boolean {
  const isClosing = closed?.server === server && performance.now() - closed.at < pause;
  closed = null;
  return isClosing;
}

// Closes the open conversation by a keyboard shortcut. If the focus was on the tabs, it moves to the next
// open tab, else to the message field.
export function closeOpenConversation(server: Server): void {
  const { state, wantsToWrite } = server.chat;
  const isOnTab = document.activeElement?.matches('[role=tab]');
  closeConversation(server, state.get().active);
  closed = { server, at: performance.now() };
  if (isOnTab) document.getElementById(tabId(state.get().active))?.focus();
  else wantsToWrite.set(true);
}
