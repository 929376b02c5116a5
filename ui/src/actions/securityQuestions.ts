import { quietly, request } from '../backend/backend';
import { dialogs, hasSecurityQuestion } from '../stores/dialogs';

const takesPassword = () =>
  document.hasFocus() && document.activeElement?.matches('[type=password], [data-secret]') === true;

// While the user sees a security question, no plugin may cover it with a window. While they type a password,
// no plugin may take the keyboard: it would read the rest.
export function guardSecurityQuestions(): void {
  let told = { isOpen: false, takesPassword: false };
  const tell = () => {
    const now = { isOpen: hasSecurityQuestion() && !document.hidden, takesPassword: takesPassword() };
    if (now.isOpen === told.isOpen && now.takesPassword === told.takesPassword) return;
    told = now;
    quietly(request('app:set-plain-question', now));
  };
  dialogs.subscribe(tell);
  document.addEventListener('visibilitychange', tell);
  document.addEventListener('focusin', tell);
  // The user may go on to another password field.
  document.addEventListener('focusout', () => setTimeout(tell));
}
