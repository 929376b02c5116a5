import { type ReactNode, useRef, useState } from 'react';
import { t } from '../texts';
import { Failure } from './Failure';
import { Thanks } from './Thanks';
import { useUnsaved } from './unsaved';
import { useClose } from './useClose';
import { useWork } from './useWork';
import { WindowFrame } from './WindowFrame';

interface FormWindowProps {
  title: string;
  action: string; // on the button that does it
  busyAction?: string; // the same while it takes its time
  isReady: boolean;
  isChanged?: boolean; // when the form itself knows: there is something to lose
  submit: () => Promise<unknown>; // false: the user has thought better of it
  thanks?: string; // where nothing else shows that it is done
  another?: { action: string; begin: () => void }; // for several of a kind: does it, and the form stays for the next
  children: ReactNode;
}

// A window that asks for something and closes when that is done. A failure is shown in it, and it stays.
export function FormWindow({
  title,
  action,
  busyAction = action,
  isReady,
  isChanged,
  submit,
  thanks,
  another,
  children,
}: FormWindowProps) {
  const { busy, error, work } = useWork();
  const [isTouched, setTouched] = useState(false);
  const [isWrong, setWrong] = useState(false); // the form does not know what does not fit: the button says what it is
  const [isDone, setDone] = useState(false);
  // Whoever has made several goes on with Enter.
  const [isSeries, setSeries] = useState(false);
  const goesOn = useRef(false);
  useUnsaved(!isDone && ((isChanged ?? isTouched) || isWrong));
  const close = useClose();
  if (isDone && thanks)
    return (
      <WindowFrame title={title} onlyClose>
        <Thanks>{thanks}</Thanks>
      </WindowFrame>
    );
  return (
    <WindowFrame title={title} onlyClose>
      <form
        className="small-form"
        onInput={({ currentTarget }) => {
          setTouched(true);
          setWrong(currentTarget.querySelector(':invalid') !== null);
        }}
        onSubmit={(event) => {
          event.preventDefault();
          if (!isReady || busy) return;
          const next = goesOn.current && another;
          let answer: unknown;
          void work(async () => (answer = await submit())).then((done) => {
            if (!done || answer === false) return;
            if (next) {
              next.begin();
              setSeries(true);
            } else if (thanks) setDone(true);
            else close();
          });
        }}
      >
        <div className="form-fields">{children}</div>
        <Failure text={error} />
        <div className="button-row">
          <button type="button" className="kq-btn" onClick={close}>
            {t(isSeries ? 'common.close' : 'common.cancel')}
          </button>
          {another && (
            <button
              type={isSeries ? 'submit' : 'button'}
              className={isSeries ? 'kq-btn kq-btn-primary' : 'kq-btn'}
              disabled={busy || !(isReady || isWrong)}
              onClick={({ currentTarget }) => {
                goesOn.current = true;
                if (!isSeries) currentTarget.form?.requestSubmit();
              }}
            >
              {another.action}
            </button>
          )}
          <button
            className={isSeries ? 'kq-btn' : 'kq-btn kq-btn-primary'}
            disabled={busy || !(isReady || isWrong)}
            onClick={() => (goesOn.current = false)}
          >
            {busy ? busyAction : action}
          </button>
        </div>
      </form>
    </WindowFrame>
  );
}
