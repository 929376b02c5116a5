import type * as r from './records';

type Ok = { ok: boolean };
// A request that concerns one server names its connection; without one the backend takes the active tab.
type OnServer<T = object> = T & { connectionId?: string };

// Every request that pages make: channel, payload, reply. A channel without payload has `null` there.
export interface Requests {
  'connection:list': [null, r.ConnectionsSnapshot];
  'connection:set-active': [{ connectionId: string }, r.ConnectionsSnapshot];
  'connection:get-tree': [OnServer, r.ServerNode[]];
  'connection:get-server-info': [OnServer, r.ServerInfo | null];
  'connection:connect': [r.ConnectPayload, string];
  'connection:disconnect': [OnServer, string];
  'connection:disconnect-all': [null, string];
  'connection:get-quit-message': [null, string];
  'connection:set-quit-message': [{ message: string }, null];
  'connection:poke': [OnServer<{ clientId: number; message: string }>, null];
  'connection:set-own-nickname': [OnServer<{ nickname: string }>, null];
  'connection:set-recording': [OnServer<{ recording: boolean }>, { recording: boolean }];
  'connection:kick-client': [OnServer<{ clientId: number; reasonId: 4 | 5; reason: string }>, null];
  'connection:move-clients': [OnServer<{ clientIds: number[]; channelId: string; password?: string }>, null];
  'connection:join-channel': [OnServer<{ channelId: string; password?: string }>, null];
  'connection:create-channel': [OnServer<r.ChannelForm & { parentChannelId?: string }>, null];
  'connection:delete-channel': [OnServer<{ channelId: string }>, null];

  'chat:send-message': [OnServer<{ channelId: string; text: string }>, null];
  'chat:get-messages': [OnServer<{ channelId: string }>, r.ChatMessage[]];
  'chat:get-link-preview': [{ url: string }, r.LinkPreview | null];

  'identity:list': [null, r.Identity[]];
  'identity:get-active': [null, r.Identity];
  'identity:set-active': [{ id: string }, r.Identity];
  'identity:create': [{ name: string }, r.Identity];
  'identity:import': [{ name: string; privateKey: string }, r.Identity];
  'identity:delete': [{ id: string }, r.Identity[]];
  'identity:rename': [{ id: string; name: string }, r.Identity];
  'identity:import-file': [null, r.Identity | null];
  'identity:export-file': [{ id: string }, Ok | null];
  'identity:import-legacy': [null, r.ImportCounts];

  'bookmarks:list': [null, r.Bookmark[]];
  'bookmarks:save': [r.Bookmark, r.Bookmark[]];
  'bookmarks:delete': [{ id: string }, r.Bookmark[]];
  'bookmarks:export-file': [null, { count: number } | null];
  'bookmarks:import-file': [null, r.Bookmark[] | null];

  'voice:get-state': [null, r.VoiceState];
  'voice:set-muted': [boolean, r.VoiceState];
  'voice:set-deafened': [boolean, r.VoiceState];
  'voice:get-devices': [null, { inputs: r.AudioDevice[]; outputs: r.AudioDevice[] }];
  'voice:set-input-device': [{ id: string; name: string }, r.VoiceState];
  'voice:set-output-device': [{ id: string; name: string }, r.VoiceState];
  'voice:set-master-volume': [number, null];
  'voice:set-microphone-volume': [number, null];
  'voice:set-playback-boost': [number, null];
  'voice:set-noise-suppression-strength': [number, Ok];
  'voice:set-auto-gain': [boolean, Ok];
  'voice:set-echo-cancellation': [boolean, Ok];
  'voice:set-voice-activation': [{ enabled?: boolean; threshold?: number; pushToTalk?: boolean }, null];
  'voice:set-voice-activation-mode': [{ mode: r.VoiceActivationMode }, Ok];
  'voice:get-persisted-audio-preferences': [null, r.AudioPreferences];
  'voice:start-mic-level-test': [{ inputDeviceId?: string; inputDeviceName?: string }, null];
  'voice:stop-mic-level-test': [null, null];
  'voice:configure-ptt': [{ enabled: boolean; binding: string }, { backgroundCapable: boolean }];
  'voice:configure-hotkey-actions': [
    { actions: { id: string; binding: string }[] },
    { globalCapable: boolean },
  ];
  'voice:configure-whisper-holds': [{ holds: r.WhisperHold[] }, { backgroundCapable: boolean }];
  'voice:set-whisper-list': [r.WhisperList, null];
  'voice:set-client-local-audio': [
    OnServer<{ clientId: number; volume?: number; muted?: boolean; latencyMs?: number }>,
    null,
  ];
  'voice:set-spatial-state': [r.SpatialRequest, r.SpatialState];
  'voice:start-recording': [null, { recording: boolean }];
  'voice:stop-recording': [{ discard?: boolean }, { empty: true } | { empty: false; data: Uint8Array }];
  'voice:is-recording': [null, { recording: boolean }];

  'context-menu:show': [{ items: r.ContextMenuItem[]; x: number; y: number }, string | null];

  'app:confirm-quit': [{ quit?: boolean; tray?: boolean }, null];
  'app:get-autostart': [null, r.Autostart | null];
  'app:set-autostart': [{ enabled: boolean }, r.Autostart];
  'app:get-pending-connect-url': [null, r.ConnectLink | null];
  'app:sync-application-language': [{ language?: string }, { ok: boolean; language: string }];
  'app:get-changelog': [string, string];
  'app:get-about-info': [null, r.AboutInfo];
  'app:consume-startup-auto-connect': [null, boolean];
  'app:show-save-dialog': [{ title?: string; defaultPath?: string }, string];
  'app:write-binary-file': [{ path: string; data: Uint8Array }, null];
  'app:set-color-scheme': [{ scheme: 'dark' | 'light' }, null];
  'app:log-renderer-error': [{ window: string; kind: string; message: string; stack: string }, null];
  'app:get-view-preferences': [null, r.ViewPreferences];
  'app:patch-view-preferences': [Partial<r.ViewPreferences>, r.ViewPreferences];
  'app:focus-main-window': [null, null];
  'app:resize-current-window': [{ width?: number; height?: number }, Ok];
  'app:flash-frame': [null, null];

  'app:open-settings-window': [{ page?: string }, Ok];
  'app:open-profiles-window': [null, Ok];
  'app:open-profile-create-window': [null, Ok];
  'app:open-connect-window': [null, null];
  'app:open-channel-edit-window': [
    OnServer<{ mode?: 'create' | 'edit'; channelId?: string; parentChannelId?: string; name?: string }>,
    Ok,
  ];
  'app:open-dialog-window': [
    { view: r.DialogView; params?: Record<string, string | number | boolean | undefined> },
    Ok,
  ];
  'app:open-url-preview': [{ url: string }, Ok];
  'app:open-channel-tree-window': [null, Ok];
  'app:close-channel-tree-window': [null, Ok];
  'app:get-channel-tree-popout-state': [null, { open: boolean }];
  'app:open-poke-received-window': [r.Poke, Ok];
  'app:prewarm-poke-window': [null, Ok];
  'app:get-poke-received-list': [null, r.Poke[]];
}

// Every event that pages follow, with its one value. Each window gets all of them.
export interface Events {
  'connection:on-connections-changed': r.ConnectionsSnapshot;
  'connection:on-state-changed': { connectionId: string; state: r.ConnectionState; error?: string | null };
  'connection:on-tree-changed': { connectionId: string; tree: r.ServerNode[] };
  'connection:on-tree-patched': { connectionId: string } & r.TreePatch;
  'connection:on-server-info-changed': { connectionId: string; serverInfo: r.ServerInfo };
  'connection:on-talking-changed': {
    connectionId: string;
    clientId: number;
    talking: boolean;
    whispering: boolean;
  };
  'connection:on-event-log': r.EventLogEntry;
  'connection:on-poke': r.Poke;
  'connection:on-disconnect-notice': r.DisconnectNotice;
  'chat:on-message': r.ChatMessage;
  'voice:on-state-changed': r.VoiceState;
  'voice:on-mic-level': { level: number };
  'voice:on-hotkey-action': { action: string };
  'voice:on-whisper-error': { code: string; message: string; targetCount: number };
  'voice:on-spatial-changed': r.SpatialState;
  'app:on-application-language-changed': { language: string };
  'app:on-quit-confirm': null;
  'app:on-connect-url': r.ConnectLink;
  'app:on-view-preferences-changed': r.ViewPreferences;
  'app:on-channel-tree-popout-changed': { open: boolean };
  'app:on-poke-received-updated': r.Poke[];
}

// What a page may ask of its own window.
export interface WindowCommands {
  'plugin:window|minimize': null;
  'plugin:window|toggle_maximize': null;
  'plugin:window|close': null;
  'plugin:window|start_dragging': null;
}
