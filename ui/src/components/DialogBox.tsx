import { type FormEvent, useId, useRef, useState } from 'react';
import { Dialog, Heading, Modal, ModalOverlay } from 'react-aria-components';
import { errorText } from '../backend/backend';
import { closeDialog, type DialogButton, type DialogRequest } from '../stores/dialogs';

export default function DialogBox({ dialog }: { dialog: DialogRequest }) {
  const { title, text, input, buttons, isUnasked, dismissed } = dialog;
  const [value, setValue] = useState(input?.initial ?? '');
  const [error, setError] = useState('');
  const [busy, setBusy] = useState(false);
  const field = useId();
  const answered = useRef(false);

  async function press(button: DialogButton): Promise<void> {
    setBusy(true);
    setError('');
    try {
      await button.run?.(value);
      answered.current = true;
      closeDialog(dialog);
    } catch (failure) {
      setError(errorText(failure));
      setBusy(false);
    }
  }
  function submit(event: FormEvent): void {
    event.preventDefault();
    const main = buttons.find(({ kind }) => kind === 'primary' || kind === 'danger') ?? buttons[0];
    if (main && !busy && !(input?.required && !value)) void press(main);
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
      isDismissable={!busy}
      onOpenChange={(open) => !open && dismiss()}
    >
      <Modal className="modal">
        <Dialog className="dialog">
          <form onSubmit={submit}>
            <Heading slot="title">{title}</Heading>
            {text && <p>{text}</p>}
            {input && (
              <label htmlFor={field} className="field">
                <span>{input.label}</span>
                <input
                  id={field}
                  type={input.type ?? 'text'}
                  value={value}
                  maxLength={input.maxLength}
                  autoFocus
                  onChange={(event) => setValue(event.target.value)}
                />
              </label>
            )}
            {error && (
              <p className="failure" role="alert">
                {error}
              </p>
            )}
            <div className="dialog-buttons">
              {buttons.map((button) => (
                <button
                  key={button.label}
                  type={button.kind ? 'submit' : 'button'}
                  className={`kq-btn ${button.kind ? `kq-btn-${button.kind}` : ''}`}
                  disabled={busy || (button.kind !== undefined && input?.required === true && !value)}
                  autoFocus={!input && !isUnasked && button.kind !== undefined}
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
