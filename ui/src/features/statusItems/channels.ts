export interface StatusItems {
  nickname: boolean;
  identity: boolean;
  ping: boolean;
  connectionQuality: boolean;
  serverAddress: boolean;
}

declare module '../../backend/channels' {
  interface Requests {
    'app:get-status-bar-display-preferences': [null, StatusItems];
    'app:patch-status-bar-display-preferences': [Partial<StatusItems>, StatusItems];
  }
  interface Events {
    'app:on-status-bar-display-preferences-changed': StatusItems;
  }
}
