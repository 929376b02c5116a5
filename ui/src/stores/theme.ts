import type { ActiveTheme } from '../backend/theme';
import { onEvent, quietly, request } from '../backend/backend';
import { dialogs, hasPlainQuestion } from './dialogs';
import { type Settings, settings } from './settings';
import { Store } from './store';

// The look that the user has chosen, on top of our own.
export const theme = new Store<ActiveTheme>({ id: '', css: '', persisted: false });

// Light or dark: as the theme says, else as the user wants our own look.
export function colorScheme(
  { id, colorScheme: ofTheme = 'dark' }: ActiveTheme = theme.get(),
  { colorScheme: chosen }: Settings = settings.get(),
): 'light' | 'dark' {
  return id ? ofTheme : chosen;
}

// The page's policy lets no style sheet load from outside, but pictures that people link go through the program: a
// theme must not have any fetched that way. Escapes, and line breaks in an address, mean nothing to the browser.
export function asksForOutsidePictures(css: string): boolean {
  const plain = css
    .replace(/\\(?:([\da-f]{1,6})(?:\r\n|\s)?|\r\n|([^]))/gi, (_, code?: string, character?: string) =>
      code ? String.fromCodePoint(Math.min(parseInt(code, 16), 0x10ffff)) : (character ?? ''),
    )
    .replace(/[\t\n\f\r]/g, '');
  return /(kq-picture|fnm-catalog-img):/i.test(plain);
}

function rest(): void {
  const sheets = document.adoptedStyleSheets;
  if (sheets.every(({ disabled }) => disabled === hasPlainQuestion())) return;
  for (const sheet of sheets) sheet.disabled = hasPlainQuestion();
  if (!hasPlainQuestion()) theme.change({}); // whoever reads its colours may have met our own
}

declare global {
  interface Window {
    awaitsPicture?: number; // since then, by performance.now()
  }
}

// A theme may ask for more than the browser can paint in minutes. Scripts run on meanwhile: only who clicks or types sees
// nothing happen, after a new start as well. The program looks here how long that lasts.
function expectPicture(): void {
  window.awaitsPicture ??= performance.now();
  requestAnimationFrame(() => (window.awaitsPicture = undefined));
}

// Whatever a theme hides or covers, these keys lead out of it.
export const ownLookKeys = 'ctrl+shift+f12';

export async function startTheme(): Promise<void> {
  for (const use of ['pointerdown', 'keydown']) window.addEventListener(use, expectPicture, true);
  window.addEventListener('keydown', ({ ctrlKey, shiftKey, key }) => {
    if (ctrlKey && shiftKey && key === 'F12') quietly(request('theme:set-active', { id: '' }));
  });
  const wear = (css: string) => {
    // A new one each time: the namespaces of the last theme would stay in the old one.
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(css);
    sheet.disabled = hasPlainQuestion();
    // Comes after all other style sheets, also those that are loaded later, and ignores @import.
    document.adoptedStyleSheets[0] = sheet;
  };
  let isTold = false;
  const show = (next: ActiveTheme) => {
    const isRefused = asksForOutsidePictures(next.css);
    if (isRefused) console.warn(`theme ${next.id} wants pictures from outside`);
    wear(isRefused ? '' : next.css);
    theme.set(next);
  };
  dialogs.subscribe(rest);
  onEvent('theme:on-active-changed', (next) => {
    isTold = true;
    show(next);
  });
  const active = await request('theme:get-active');
  if (!isTold) show(active);
}
