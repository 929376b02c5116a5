export interface SpatialClient {
  clientId: number;
  nickname: string | null;
  uiX: number;
  uiZ: number;
}

// Where the user has put the others.
export interface OwnScene {
  pluginLocked: false;
  enabled: boolean;
  clients: SpatialClient[];
}

export interface Pose {
  x: number;
  z: number;
}

// Where plugins have put him and them, as long as one leads. What it gives no place is not heard.
export interface PluginScene {
  pluginLocked: true;
  enabled: boolean;
  plugins: string[]; // the names of those that lead
  connectionId: string; // where the people of `clients` are; '' = on no server
  listener: Pose & { yawDeg: number };
  clients: { clientId: number; pose: Pose & { alive: boolean | null } }[];
}

export type SpatialState = OwnScene | PluginScene;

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
    'voice:get-spatial-state': [null, SpatialState];
    'voice:set-spatial-state': [SpatialRequest, SpatialState];
  }
  interface Events {
    'voice:on-spatial-changed': SpatialState;
  }
}
