import { quietly, request } from '../backend/backend';
import { dialogs, hasPlainQuestion } from '../stores/dialogs';

// No plugin lays its window over a question on whose words somebody's safety hangs, as long as the user sees that.
export function startPlainQuestions(): void {
  let isTold = false;
  const tell = () => {
    const isOpen = hasPlainQuestion() && !document.hidden;
    if (isOpen === isTold) return;
    isTold = isOpen;
    quietly(request('app:set-plain-question', { isOpen }));
  };
  dialogs.subscribe(tell);
  document.addEventListener('visibilitychange', tell);
}
