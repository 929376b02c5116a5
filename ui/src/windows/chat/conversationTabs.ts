import { closeConversation } from '../../actions/messages';
import type { Server } from '../../stores/servers';

export const tabId = (id: string): string => `chat-${id}`;

// Whoever closes it by a key goes on from the one that is then open.
export function closeOpenConversation(server: Server): void {
  const { state } = server.chat;
  closeConversation(server, state.get().active);
  document.getElementById(tabId(state.get().active))?.focus();
}
