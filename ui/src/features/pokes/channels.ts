export interface Poke {
  connectionId?: string;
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
    'app:get-poke-received-list': [null, Poke[]];
  }
  interface Events {
    'connection:on-poke': Poke;
    'app:on-poke-received-updated': Poke[];
  }
}
