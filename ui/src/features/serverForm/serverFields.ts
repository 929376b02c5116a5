import type { ServerForm } from '../../backend/info';
import type { GroupTarget } from '../../backend/permissions';

type Keys<V> = { [K in keyof ServerForm]: ServerForm[K] extends V ? K : never }[keyof ServerForm];
type Short<K extends string> = K extends `virtualserver_${infer Name}` ? Name : never;
export type FieldName = Short<keyof ServerForm>;

// One field of the form. Its name is the name of the server's setting without the prefix "virtualserver_".
export type ServerField =
  | { kind: 'line' | 'address'; name: Short<Keys<string>>; longest?: number }
  | { kind: 'lines'; name: Short<Keys<string>>; longest: number }
  | { kind: 'password'; name: 'password' }
  | { kind: 'icon'; name: 'icon_id' }
  | { kind: 'number'; name: Short<Keys<number>>; min?: number; max?: number; isFraction?: true }
  // A duration or an amount of data. Only an amount of data can be "unlimited".
  | { kind: 'time' | 'bytes' | 'bytes-per-second'; name: Short<Keys<number>> }
  | { kind: 'group'; name: Short<Keys<number>>; target: GroupTarget }
  | { kind: 'choice'; name: Short<Keys<number>>; values: readonly number[] }
  | { kind: 'switch'; name: Short<Keys<boolean>> };

export const serverFields = {
  common: [
    { kind: 'line', name: 'name', longest: 64 },
    { kind: 'password', name: 'password' },
    { kind: 'number', name: 'maxclients', min: 1 },
    { kind: 'number', name: 'reserved_slots' },
    { kind: 'icon', name: 'icon_id' },
    { kind: 'lines', name: 'welcomemessage', longest: 1024 },
  ],
  host: [
    { kind: 'lines', name: 'hostmessage', longest: 200 },
    { kind: 'choice', name: 'hostmessage_mode', values: [0, 1, 2, 3] },
    { kind: 'choice', name: 'hostbanner_mode', values: [0, 1, 2] },
    { kind: 'address', name: 'hostbanner_gfx_url' },
    { kind: 'address', name: 'hostbanner_url' },
    { kind: 'address', name: 'hostbutton_gfx_url' },
    { kind: 'address', name: 'hostbutton_url' },
    { kind: 'line', name: 'hostbutton_tooltip', longest: 50 },
    { kind: 'time', name: 'hostbanner_gfx_interval' },
  ],
  rules: [
    // The program cannot raise an identity's security level above 28. A higher required level would lock out
    // everybody, even the user who sets it.
    { kind: 'number', name: 'needed_identity_security_level', max: 28 },
    { kind: 'number', name: 'min_clients_in_channel_before_forced_silence' },
    { kind: 'number', name: 'priority_speaker_dimm_modificator', min: -100, max: 0, isFraction: true },
    { kind: 'time', name: 'channel_temp_delete_delay_default' },
    { kind: 'line', name: 'name_phonetic', longest: 30 },
    { kind: 'group', name: 'default_server_group', target: 'server' },
    { kind: 'group', name: 'default_channel_group', target: 'channel' },
    { kind: 'group', name: 'default_channel_admin_group', target: 'channel' },
    { kind: 'switch', name: 'weblist_enabled' },
  ],
  protection: [
    { kind: 'number', name: 'antiflood_points_tick_reduce' },
    { kind: 'number', name: 'antiflood_points_needed_command_block' },
    { kind: 'number', name: 'antiflood_points_needed_ip_block' },
    { kind: 'number', name: 'complain_autoban_count' },
    { kind: 'time', name: 'complain_autoban_time' },
    { kind: 'time', name: 'complain_remove_time' },
  ],
  transfers: [
    { kind: 'bytes-per-second', name: 'max_upload_total_bandwidth' },
    { kind: 'bytes-per-second', name: 'max_download_total_bandwidth' },
    { kind: 'bytes', name: 'upload_quota' },
    { kind: 'bytes', name: 'download_quota' },
  ],
  log: [
    { kind: 'switch', name: 'log_client' },
    { kind: 'switch', name: 'log_channel' },
    { kind: 'switch', name: 'log_server' },
    { kind: 'switch', name: 'log_query' },
    { kind: 'switch', name: 'log_permissions' },
    { kind: 'switch', name: 'log_filetransfer' },
  ],
} satisfies Record<string, ServerField[]>;
