export interface SpatialClient {
  clientId: number;
  nickname: string | null;
  uiX: number;
  uiZ: number;
}

export interface SpatialState {
  enabled: boolean;
  source: string;
  pluginLocked: boolean;
  listener: { x: number; y: number; z: number; yawDeg: number };
  clients: SpatialClient[];
  connection?: string;
}

export interface SpatialRequest {
  connectionId?: string;
  clients?: { clientId: number; nickname?: string; uiX?: number; uiZ?: number }[];
  reset?: boolean;
  enabled?: boolean;
  seed?: boolean;
  prune?: boolean;
  centerAll?: boolean;
  arrangeAroundMe?: { radius?: number; angleStep?: number };
}

declare module '../../backend/channels' {
  interface Requests {
    'voice:set-spatial-state': [SpatialRequest, SpatialState];
  }
  interface Events {
    'voice:on-spatial-changed': SpatialState;
  }
}
