import { useCallback, useEffect, useState } from 'react';
import { request } from '../../backend/backend';
import { onServer, type Server } from '../../stores/servers';
import { poll } from '../../components/figures';
import { powerOf, useMay } from '../../stores/rights';

// The actions for which a playlist has its own permissions. Each word is a part of a permission's name. For
// example, 'song_add' belongs to `i_playlist_song_add_power`.
export const playlistParts = [
  'modify',
  'delete',
  'permission_modify',
  'song_add',
  'song_remove',
  'song_move',
] as const;
export type PlaylistPart = (typeof playlistParts)[number];
export type MayWith = (part: PlaylistPart) => boolean;

export const powerPermission = (part: PlaylistPart): string => `i_playlist_${part}_power`;
export const neededPermission = (part: PlaylistPart): string => `i_playlist_needed_${part}_power`;

const pause = 30_000; // milliseconds between two requests: no event reports a playlist's new permissions

type Values = Record<string, number>;

// What the user may do with a playlist. A playlist can have its own permissions, which override those of the
// server. If it has none, or if the user may not read them, the user's permissions on the server count.
export function useMayWith(server: Server, playlistId: number | undefined): MayWith {
  const may = useMay(server.id);
  const [special, setSpecial] = useState<{ general: Values; client?: Values }>();
  useEffect(() => {
    setSpecial(undefined);
    if (!playlistId) return;
    let clientDatabaseId: number | undefined;
    const end = poll(
      async () => {
        clientDatabaseId ??= await ownDatabaseId(server);
        return request('bot:playlist-permissions', { ...onServer(server), playlistId, clientDatabaseId });
      },
      pause,
      setSpecial,
      () => end(),
    );
    return end;
  }, [server, playlistId, may]);
  return useCallback(
    (part) => {
      const own = special?.client?.[powerPermission(part)] ?? powerOf(server.id, powerPermission(part));
      return own === -1 || own >= Math.max(1, special?.general[neededPermission(part)] ?? 0);
    },
    [server, special, may],
  );
}

async function ownDatabaseId(server: Server): Promise<number> {
  const uniqueId = server.tree.self.get()?.meta.uid ?? '';
  const of = { ...onServer(server), uniqueId };
  return (await request('permissions:resolve-client-database-id', of)).clientDatabaseId;
}
