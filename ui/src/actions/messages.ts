import { errorText, request } from '../backend/backend';
import type { Server } from '../stores/servers';

// The message stands in the conversation at once, and says so there when it did not arrive.
export async function sendMessage(server: Server, conversation: string, text: string): Promise<void> {
  const key = server.chat.addUnsent(conversation, text);
  let failure = '';
  try {
    await request('chat:send-message', { connectionId: server.id, channelId: conversation, text });
  } catch (error) {
    failure = errorText(error);
  }
  server.chat.settleUnsent(conversation, key, failure);
}
