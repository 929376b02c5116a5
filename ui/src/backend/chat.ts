export interface ChatMessage {
  id: string;
  channelId: string;
  timestamp: number;
  author: string;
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
    'chat:get-messages': [OnServer<{ channelId: string }>, ChatMessage[]];
    'chat:get-link-preview': [{ url: string }, LinkPreview | null];
  }
  interface Events {
    'chat:on-message': ChatMessage;
  }
}
