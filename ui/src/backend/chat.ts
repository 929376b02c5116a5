import type { Losses } from './connection';

export interface ChatMessage {
  id: string;
  channelId: string;
  timestamp: number;
  author: string;
  authorMark?: string; // shortened id of the author, set only if another person's name looks the same
  text: string;
  connectionId: string;
  authorUid?: string;
  authorClid?: number;
  targetMode?: number;
  own?: boolean;
}

export interface LinkPreview {
  url: string;
  title: string;
  description: string;
  image: string;
  siteName: string;
}

declare module './channels' {
  interface Requests {
    'chat:send-message': [OnServer<{ channelId: string; text: string }>, null];
    // Returns the messages that the backend has stored and, while connected, those that the server has
    // stored.
    'chat:get-messages': [OnServer<{ channelId: string }>, ChatMessage[]];
    'chat:clear-messages': [OnServer<{ channelId: string }>, null]; // deletes only the local copies
    // Returns the private conversations that are open. Channels are not included.
    'chat:get-open-conversations': [OnServer, { channelId: string; partner: string }[]];
    // Gives the backend the draft of a message. The backend only keeps it in memory, and not on the disk.
    'chat:keep-draft': [OnServer<{ channelId: string; text: string }>, null];
    'chat:keep-losses': [{ connectionId: string } & Omit<Losses, 'files'>, null];
    'chat:get-drafts': [OnServer, Record<string, string>];
    'chat:delete-channel-message': [
      OnServer<{ channelId: string; timestamp: number; password?: string }>,
      null,
    ];
    'connection:send-private-chat-status': [
      OnServer<{ channelId: string; status: 'composing' | 'closed' }>,
      null,
    ];
    'chat:get-link-preview': [{ url: string }, LinkPreview | null];
  }
  interface Events {
    'chat:on-message': ChatMessage;
    'connection:on-private-chat-status': {
      connectionId: string;
      clientId: number;
      uniqueId: string;
      nickname: string;
      status: 'composing' | 'closed';
    };
  }
}
