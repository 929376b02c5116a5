// The answer to a request for an icon or an avatar. 'empty' means that there is no picture, or that the
// program is not connected to a server that could send it.
export interface Resolved {
  status: 'loaded' | 'empty' | 'error';
  url?: string; // the picture itself, as a data URL
  spriteId?: string; // the name of one of the program's own icons
  errorMessage?: string;
}

export interface ListedIcon {
  id: number;
  size: number; // bytes
}

declare module './channels' {
  interface Requests {
    // the answer may take a minute
    'icons:resolve': [OnServer<{ iconId: number; serverUniqueId: string }>, Resolved];
    'icons:list': [OnServer, { icons: ListedIcon[]; serverUniqueId: string }];
    'icons:upload': [OnServer<{ data: Uint8Array } | { path: string }>, { iconId: number }];
    'icons:delete': [OnServer<{ iconId: number }>, null];
    'icons:pick': [{ iconId: number; source?: string }, Ok];
    'app:open-icon-viewer-window': [OnServer<{ select?: boolean; iconId?: number; source?: string }>, Ok];
    'connection:resolve-avatar': [OnServer<{ uniqueId: string; avatarHash: string }>, Resolved];
    'connection:upload-avatar': [
      OnServer<{ data: Uint8Array } | { filePath: string }>,
      { avatarHash: string; avatarUrl: string },
    ];
    'connection:delete-avatar': [OnServer, null];
  }
  interface Events {
    'icons:on-changed': { iconId: number; action: 'uploaded' | 'deleted' };
    'icons:on-picked': { iconId: number; source?: string };
  }
}
