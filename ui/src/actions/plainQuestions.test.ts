import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';

test('no plugin gets the keyboard while a password is typed', async () => {
  const backend = playBackend();
  const listeners = new Map<string, () => void>();
  const field = (type: string) => ({ matches: (selector: string) => selector === `input[type=${type}]` });
  const page = {
    hidden: false,
    activeElement: field('text'),
    hasFocus: () => true,
    addEventListener: (type: string, listener: () => void) => listeners.set(type, listener),
  };
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', page);
  const { startPlainQuestions } = await import('./plainQuestions');
  startPlainQuestions();
  const told = () =>
    backend.calls.flatMap(({ channel, payload }) =>
      channel === 'app:set-plain-question' ? [(payload as { takesPassword: boolean }).takesPassword] : [],
    );
  const goTo = (type: string) => {
    listeners.get('focusout')!();
    page.activeElement = field(type);
    listeners.get('focusin')!();
  };
  for (const type of ['password', 'password', 'text']) goTo(type);
  expect(told()).toEqual([true, false]);
});
