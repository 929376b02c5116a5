import { quietly, request } from '../backend/backend';
import { dialogs, hasPlainQuestion } from '../stores/dialogs';

const takesPassword = () =>
  document.hasFocus() && document.activeElement?.matches('[type=password], [data-secret]') === true;

// No plugin lays its window over a question on whose words somebody's safety hangs, as long as the user sees that, nor
// takes the keyboard while he types a password: it would read the rest.
export function startPlainQuestions(): void {
  let told = { isOpen: false, takesPassword: false };
  const tell = () => {
    const now = { isOpen: hasPlainQuestion() && !document.hidden, takesPassword: takesPassword() };
    if (now.isOpen === told.isOpen && now.takesPassword === told.takesPassword) return;
    told = now;
    quietly(request('app:set-plain-question', now));
  };
  dialogs.subscribe(tell);
  document.addEventListener('visibilitychange', tell);
  document.addEventListener('focusin', tell);
  document.addEventListener('focusout', () => setTimeout(tell)); // he may go on to another one
}
