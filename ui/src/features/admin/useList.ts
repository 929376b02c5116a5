import { useCallback, useEffect, useRef, useState } from 'react';
import { errorText } from '../../backend/backend';
import { useFresh } from '../../components/useOnFocus';
import { onServer, type Server } from '../../stores/servers';
import { useStore } from '../../stores/store';

export interface List<Row> {
  rows: Row[] | null;
  failure: string;
  reload: () => Promise<void>;
}

// Loads a list from the server, and loads it again after each login. If several requests overlap, only the
// answer to the latest one is used.
export function useList<Row>(
  server: Server,
  read: (of: { connectionId: string }) => Promise<Row[]>,
  wish?: unknown, // when this value changes, the list is loaded again
): List<Row> {
  const [rows, setRows] = useState<Row[] | null>(null);
  const [failure, setFailure] = useState('');
  const asked = useRef(0);
  const readNow = useRef(read);
  readNow.current = read;
  const state = useStore(server.status, (status) => status.state);

  const reload = useCallback(async () => {
    const mine = ++asked.current;
    try {
      const now = await readNow.current(onServer(server));
      if (mine !== asked.current) return;
      setRows(now);
      setFailure('');
    } catch (error) {
      if (mine === asked.current) setFailure(errorText(error));
    }
  }, [server]);
  useEffect(() => void reload(), [reload, state, wish]);
  return { rows, failure, reload };
}

// For short lists that other users may change, and for which the server sends no events.
export function useFreshList<Row>(...of: Parameters<typeof useList<Row>>): List<Row> {
  const list = useList(...of);
  useFresh(list.reload);
  return list;
}
