import { useEffect, useRef, useState } from 'react';
import { quietly, request } from '../../backend/backend';
import type { ConnectPayload } from '../../backend/connection';
import type { Server } from '../../stores/servers';
import { settings } from '../../stores/settings';

// In another language the page begins afresh, and with it the form: he goes on with what he has entered, as long as it
// stands there.
let left: { place: string; values: ConnectPayload } | null = null;
let forms = 0;

// What stands in the form: at first what he used last, or what he has entered for a `tab` that led nowhere.
export function useEntered(tab?: Server | null) {
  const place = tab?.id ?? '';
  const [values, setValues] = useState<ConnectPayload>(() =>
    left?.place === place
      ? left.values
      : { address: settings.get().lastAddresses[0] ?? '', nickname: settings.get().nickname, newTab: true },
  );
  const [filledFrom, setFilledFrom] = useState<Server | null>(null);
  const [hadPassword, setHadPassword] = useState(false); // the last try
  const kept = useRef(left?.place === place ? tab : null); // what he has entered for it stands there already

  useEffect(() => void (left = { place, values }), [place, values]);
  useEffect(() => {
    forms++;
    return () => {
      forms--;
      setTimeout(() => forms === 0 && (left = null));
    };
  }, []);
  useEffect(() => {
    if (!tab) return;
    const isKept = kept.current === tab;
    kept.current = null;
    const login = request('connection:get-login', { connectionId: tab.id });
    quietly(
      login.then((entered) => {
        if (!isKept)
          setValues((before) =>
            before.address === entered?.address ? { ...before, ...entered } : { ...entered! },
          );
        setHadPassword(Boolean(entered?.password));
        setFilledFrom(tab);
      }),
    );
  }, [tab]);
  return { values, setValues, filledFrom, hadPassword, setHadPassword };
}
