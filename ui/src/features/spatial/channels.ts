export interface SpatialClient {
  clientId: number;
  nickname: string | null;
  uiX: number;
  uiZ: number;
}

// The places that the user has given to other people.
export interface OwnScene {
  pluginLocked: false;
  enabled: boolean;
  clients: SpatialClient[];
}

export interface Pose {
  x: number;
  z: number;
}

// The places that plugins have given to the user and other people. While a plugin controls the places, the
// user does not hear people who have no place.
export interface PluginScene {
  pluginLocked: true;
  enabled: boolean;
  plugins: string[]; // the names of the plugins that control the places
  connectionId: string; // the server of the people in `clients`; '' = no server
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
