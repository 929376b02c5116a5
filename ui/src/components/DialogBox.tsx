import { type FormEvent, useEffect, useId, useRef, useState } from 'react';
import { Dialog, Heading, Modal, ModalOverlay } from 'react-aria-components';
import { isAtWork } from '../actions/oneByOne';
import { outcomeText } from '../backend/backend';
import { closeDialog, type DialogButton, dialogs, type OpenDialog, showFailure } from '../stores/dialogs';
import { closesDialog } from './closesDialog';
import { Markup } from './markup/Markup';
import { Failure } from './Failure';
import { useUnsaved } from './unsaved';
import { useCanBeRead } from './useCanBeRead';
import { useWork } from './useWork';

interface DialogBoxProps {
  dialog: OpenDialog;
  isOnTop: boolean;
  onShown: () => void;
}

export default function DialogBox({ dialog, isOnTop, onShown }: DialogBoxProps) {
  const {
    key,
    title,
    text,
    hasMarkup,
    facts,
    about,
    input,
    content,
    buttons,
    isUnasked = false,
    followsKey,
    isShownOnce = false,
    dismissed,
  } = dialog;
  const [value, setValue] = useState(input?.initial ?? '');
  const { busy, error, work } = useWork();
  const canBeRead = useCanBeRead(isUnasked, isOnTop);
  const isDeaf = busy || !canBeRead;
  const [isTouched, setTouched] = useState(false);
  useUnsaved(isTouched || isShownOnce);
  const field = useId();
  const [words, details] = [useId(), useId()];
  const answered = useRef(false);
  const form = useRef<HTMLFormElement>(null);
  useEffect(onShown, []);
  const proposal = useRef<HTMLInputElement>(null);
  // Selects the text in the input field, so that typing replaces it. A dialog that opens by itself does not
  // take the focus, because the user may be typing in another field.
  const takesKeys = !isUnasked || error !== '';
  useEffect(() => {
    if (!takesKeys) return;
    proposal.current?.select();
    const ending = input?.isFileName ? value.lastIndexOf('.') : 0;
    if (ending > 0) proposal.current?.setSelectionRange(0, ending);
  }, [error]);

  // The button that gets the focus when the dialog opens. It is never one whose action cannot be undone,
  // because Enter presses it.
  const harmless =
    buttons.find(({ kind }) => kind === 'primary') ??
    buttons.find(({ kind }) => kind === undefined) ??
    buttons[0];
  const first = input || content || isUnasked || followsKey ? undefined : harmless;

  async function press(button: DialogButton): Promise<void> {
    if (button.kind && !form.current!.reportValidity()) return;
    const isDone = await work(async () => {
      try {
        await button.run?.(value);
      } catch (error) {
        // If the user has already closed the dialog, the error is shown as a notice.
        if (dialogs.get().every((each) => each !== dialog)) showFailure(outcomeText(error));
        throw error;
      }
    });
    if (!isDone) return;
    answered.current = true;
    closeDialog(dialog);
  }
  function submit(event: FormEvent): void {
    event.preventDefault();
    const main = buttons.find(({ kind }) => kind === 'primary' || kind === 'danger') ?? buttons[0];
    if (main && !isDeaf && !(input?.required && !value)) void press(main);
  }
  function dismiss(): void {
    if (answered.current) return;
    dismissed?.();
    closeDialog(dialog);
  }

  return (
    <ModalOverlay
      className="modal-overlay"
      isOpen
      // A click beside the dialog closes it, but not if the user has typed something: the click may be a
      // mistake.
      isDismissable={!isDeaf && !isTouched && !isShownOnce}
      shouldCloseOnInteractOutside={closesDialog}
      // Escape does not close the dialog while its action is running. The user might think that the action
      // has finished.
      isKeyboardDismissDisabled={isShownOnce || !canBeRead || (busy && isAtWork())}
      onOpenChange={(open) => !open && dismiss()}
    >
      <Modal className={content || about ? 'modal wide' : 'modal'}>
        {/* `aria-describedby` makes screen readers read the text, too. Without it, they read only the title
            of a dialog that opens by itself. */}
        <Dialog className="dialog" aria-describedby={`${words} ${details}`}>
          <form ref={form} onSubmit={submit} onInput={() => setTouched(true)} noValidate>
            <Heading slot="title">{title}</Heading>
            {text && <p id={words}>{hasMarkup ? <Markup text={text} isOfServer /> : text}</p>}
            {facts && (
              <dl id={details} className="dialog-facts">
                {facts.map(([label, fact]) => (
                  <div key={label}>
                    <dt>{label}</dt>
                    <dd>
                      <bdi>{fact}</bdi>
                    </dd>
                  </div>
                ))}
              </dl>
            )}
            {about && <div id={details}>{about}</div>}
            {input && (
              <label htmlFor={field} className="field">
                <span>{input.label}</span>
                <input
                  ref={proposal}
                  id={field}
                  type={input.type ?? 'text'}
                  value={value}
                  maxLength={input.maxLength}
                  autoFocus={takesKeys}
                  data-first={takesKeys ? key : undefined}
                  onChange={(event) => setValue(event.target.value)}
                />
              </label>
            )}
            {content}
            <Failure text={error} />
            <div className="dialog-buttons">
              {buttons.map((button) => (
                <button
                  key={button.label}
                  type={button.kind ? 'submit' : 'button'}
                  className={`kq-btn ${button.kind ? `kq-btn-${button.kind}` : ''}`}
                  disabled={isDeaf || (button.kind !== undefined && input?.required === true && !value)}
                  autoFocus={button === first}
                  data-first={button === first ? key : undefined}
                  onClick={(event) => {
                    event.preventDefault();
                    void press(button);
                  }}
                >
                  {button.label}
                </button>
              ))}
            </div>
          </form>
        </Dialog>
      </Modal>
    </ModalOverlay>
  );
}
