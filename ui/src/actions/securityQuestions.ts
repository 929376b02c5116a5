import { quietly, request } from '../backend/backend';
import { dialogs, hasSecurityQuestion } from '../stores/dialogs';

const takesPassword = () =>
  document.hasFocus() && document.activeElement?.matches('[type=password], [data-secret]') === true;

// Protects the user from plugins. While a security question is open, no plugin may cover it with a window.
// While the user types a password, no plugin may take the keyboard focus: it could read the rest of the
// password.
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
  // When the user changes from one password field to another, 'focusout' comes before the second field has
  // the focus. So `tell`, which checks the focused field, runs a moment later.
  document.addEventListener('focusout', () => setTimeout(tell));
}
