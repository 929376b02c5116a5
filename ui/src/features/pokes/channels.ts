export interface Poke {
  connectionId?: string;
  address?: string; // of the server, because the tab may have another one by now
  invokerId: number;
  invokerName: string;
  invokerUid?: string;
  message: string;
  serverName: string;
  timestamp: number;
}

declare module '../../backend/channels' {
  interface Requests {
    'connection:poke': [OnServer<{ clientId: number; message: string }>, null];
    'app:open-poke-received-window': [Poke, Ok];
    'app:prewarm-poke-window': [null, Ok];
    'app:go-to-pokes': [null, null];
    'app:get-poke-received-list': [null, Poke[]];
  }
  interface Events {
    'connection:on-poke': Poke;
    'app:on-poke-received-updated': Poke[];
    'app:on-poke-waits': Poke; // the window does not open, because it would take the focus from the user
  }
}
