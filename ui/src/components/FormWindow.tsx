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
  action: string; // text of the submit button
  busyAction?: string; // text of the submit button during the work
  isReady: boolean;
  isChanged?: boolean; // whether there are unsaved changes; if missing, any typing counts
  submit: () => Promise<unknown>; // returns false if the user has cancelled; the form then stays open
  // If set, this message replaces the form when the work is done. Only needed if nothing else shows the user
  // that the work has succeeded.
  thanks?: string;
  // An optional second submit button, such as "save and add another". It keeps the window open, so that the
  // user can enter the next item.
  another?: { action: string; begin: () => void };
  children: ReactNode;
}

// A window with a form. It closes once the form's work is done; after an error it stays open and shows the
// error.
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
  // True if a field is invalid. The submit button stays enabled, because a click on it shows the mistake.
  const [isWrong, setWrong] = useState(false);
  const [isDone, setDone] = useState(false);
  // True after the user has clicked "save and add another". They may want to add more, so from then on Enter
  // presses this button and not the one that closes the window.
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
