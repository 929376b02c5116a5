import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';

test('no plugin gets the keyboard while a password is typed', async () => {
  const backend = playBackend();
  const listeners = new Map<string, () => void>();
  const field = (mark: string) => ({ matches: (selector: string) => selector.split(', ').includes(mark) });
  const page = {
    hidden: false,
    activeElement: field('[type=text]'),
    hasFocus: () => true,
    addEventListener: (type: string, listener: () => void) => listeners.set(type, listener),
  };
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', page);
  const { guardSecurityQuestions } = await import('./securityQuestions');
  guardSecurityQuestions();
  const told = () =>
    backend.calls.flatMap(({ channel, payload }) =>
      channel === 'app:set-plain-question' ? [(payload as { takesPassword: boolean }).takesPassword] : [],
    );
  const goTo = (mark: string) => {
    listeners.get('focusout')!();
    page.activeElement = field(mark);
    listeners.get('focusin')!();
  };
  for (const mark of ['[type=password]', '[type=password]', '[type=text]']) goTo(mark);
  expect(told()).toEqual([true, false]);
  // A password field that shows its text has the attribute `data-secret`.
  for (const mark of ['[data-secret]', '[type=text]']) goTo(mark);
  expect(told()).toEqual([true, false, true, false]);
});
