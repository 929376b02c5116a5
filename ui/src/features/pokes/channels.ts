export interface Poke {
  connectionId?: string;
  address?: string; // the server's address, because the tab may have connected to another server since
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
    // Sent when the window with pokes could not be shown. The main window then shows a notice about this
    // poke.
    'app:on-poke-waits': Poke;
  }
}
