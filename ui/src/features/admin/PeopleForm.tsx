import { type ReactNode, useRef, useState } from 'react';
import { oneByOne } from '../../actions/oneByOne';
import { openAdmin, type Person } from './open';
import { Failure } from '../../components/Failure';
import { Thanks } from '../../components/Thanks';
import { useUnsaved } from '../../components/unsaved';
import { useClose } from '../../components/useClose';
import { useWork } from '../../components/useWork';
import type { Server } from '../../stores/servers';
import { namesText, t } from '../../texts';

interface PeopleFormProps {
  server: Server;
  people: Person[];
  about: string; // the word before the names of `people`, such as "To"
  action: string;
  isReady: boolean;
  send: (person: Person) => Promise<unknown>;
  thanks?: string; // shown after sending, if nothing else shows that it worked
  children: ReactNode;
}

// A form for a message to people, or a complaint about them. They may be offline.
export function PeopleForm(props: PeopleFormProps) {
  const { server, people, about, action, isReady, send, thanks, children } = props;
  const [isDone, setDone] = useState(false);
  const { busy, error, work } = useWork();
  const [isTouched, setTouched] = useState(false);
  const sendNow = useRef(send);
  sendNow.current = send;
  const [sendAll] = useState(() =>
    oneByOne(
      people,
      ({ name }) => name,
      (person) => sendNow.current(person),
    ),
  );
  useUnsaved(isTouched && !isDone);
  const close = useClose();
  if (isDone && thanks) return <Thanks>{thanks}</Thanks>;
  if (people.length === 0) {
    return (
      <div className="admin-view">
        <p className="hint">{t('admin.nobodyChosen')}</p>
        <div className="button-row start">
          <button className="kq-btn" onClick={() => openAdmin(server, 'client-db')}>
            {t('window.clientDb')}
          </button>
        </div>
      </div>
    );
  }
  return (
    <form
      className="small-form"
      onInput={() => setTouched(true)}
      onSubmit={(event) => {
        event.preventDefault();
        if (!isReady || busy) return;
        void work(sendAll).then((done) => done && (thanks ? setDone(true) : close()));
      }}
    >
      <p>
        <span className="hint">{about}</span> <strong>{namesText(people.map(({ name }) => name))}</strong>
      </p>
      {children}
      <Failure text={error} />
      <div className="button-row">
        <button type="button" className="kq-btn" onClick={close}>
          {t('common.cancel')}
        </button>
        <button className="kq-btn kq-btn-primary" disabled={busy || !isReady}>
          {action}
        </button>
      </div>
    </form>
  );
}
