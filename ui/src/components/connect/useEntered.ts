import { useEffect, useRef, useState } from 'react';
import { quietly, request } from '../../backend/backend';
import type { ConnectPayload } from '../../backend/connection';
import type { Server } from '../../stores/servers';
import { settings } from '../../stores/settings';

// The user's input in the connect form. When the language changes, the page creates the form again and fills
// it with this input.
let left: { place: string; values: ConnectPayload } | null = null;
let forms = 0;

// Returns the values of the connect form. At first these are the last address and the nickname. If `tab` has
// a failed connection, the form contains what the user entered for that connection.
export function useEntered(tab?: Server | null) {
  const place = tab?.id ?? '';
  const [values, setValues] = useState<ConnectPayload>(() =>
    left?.place === place
      ? left.values
      : { address: settings.get().lastAddresses[0] ?? '', nickname: settings.get().nickname, newTab: true },
  );
  const [filledFrom, setFilledFrom] = useState<Server | null>(null);
  const [hadPassword, setHadPassword] = useState(false); // the last attempt had a password
  // When the language changes, the page creates the form again and fills it with the user's input. `kept` is
  // the tab for which the user has entered this input. The login data that are stored for this tab must not
  // replace the input.
  const kept = useRef(left?.place === place ? tab : null);

  // Before the login data have come, there is no input yet.
  useEffect(() => {
    if (!tab || filledFrom === tab) left = { place, values };
  }, [place, values, filledFrom]);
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
