import type { ActiveTheme } from '../backend/theme';
import { onEvent, quietly, request } from '../backend/backend';
import { dialogs, hasSecurityQuestion } from './dialogs';
import { type Settings, settings } from './settings';
import { Store } from './store';

// The active theme. Its styles are added to the program's own ones.
export const theme = new Store<ActiveTheme>({ id: '', css: '', persisted: false });

// The colour scheme. With a theme, the theme decides it. Without one, the user's setting does.
export function colorScheme(
  { id, colorScheme: ofTheme = 'dark' }: ActiveTheme = theme.get(),
  { colorScheme: chosen }: Settings = settings.get(),
): 'light' | 'dark' {
  return id ? ofTheme : chosen;
}

// Whether a theme loads pictures from the web. Normal web addresses do not matter, because the content
// security policy blocks them in themes. But the backend loads pictures from the web for addresses that begin
// with "kq-picture:" or "fnm-catalog-img:". So this function searches the theme for these. CSS escapes or
// line breaks could hide them, so they are resolved first.
export function asksForOutsidePictures(css: string): boolean {
  const plain = css
    .replace(/\\(?:([\da-f]{1,6})(?:\r\n|\s)?|\r\n|([^]))/gi, (_, code?: string, character?: string) =>
      code ? String.fromCodePoint(Math.min(parseInt(code, 16), 0x10ffff)) : (character ?? ''),
    )
    .replace(/[\t\n\f\r]/g, '');
  return /(kq-picture|fnm-catalog-img):/i.test(plain);
}

function pauseTheme(): void {
  const sheets = document.adoptedStyleSheets;
  if (sheets.every(({ disabled }) => disabled === hasSecurityQuestion())) return;
  for (const sheet of sheets) sheet.disabled = hasSecurityQuestion();
  // The theme was off while a security question was open, and is now on again. In the meantime, some code may
  // have read the default colours. So notify all code that uses the theme, and it reads the theme's colours.
  if (!hasSecurityQuestion()) theme.change({});
}

declare global {
  interface Window {
    // The time of the first click or key press after which the browser has not painted anything yet, from
    // `performance.now()`. undefined = the browser has painted since.
    awaitsPicture?: number;
  }
}

// Helps to detect themes that take too long to paint. Scripts still run then, but the user sees no reaction
// to clicks and keys. The backend reads `awaitsPicture` to learn how long the user has been waiting.
function expectPicture(): void {
  window.awaitsPicture ??= performance.now();
  requestAnimationFrame(() => (window.awaitsPicture = undefined));
}

// This shortcut switches the theme off, whatever the theme hides or covers.
export const ownLookKeys = 'ctrl+shift+f12';

export async function startTheme(): Promise<void> {
  for (const use of ['pointerdown', 'keydown']) window.addEventListener(use, expectPicture, true);
  window.addEventListener('keydown', ({ ctrlKey, shiftKey, key }) => {
    if (ctrlKey && shiftKey && key === 'F12') quietly(request('theme:set-active', { id: '' }));
  });
  const wear = (css: string) => {
    // Each theme needs a new style sheet object, because the old one would keep the CSS namespaces of the
    // previous theme.
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(css);
    sheet.disabled = hasSecurityQuestion();
    // Adopted style sheets override all others, also those that are loaded later. They also ignore @import,
    // so a theme cannot load other style sheets.
    document.adoptedStyleSheets[0] = sheet;
  };
  let isTold = false;
  const show = (next: ActiveTheme) => {
    const isRefused = asksForOutsidePictures(next.css);
    if (isRefused) console.warn(`theme ${next.id} wants pictures from outside`);
    wear(isRefused ? '' : next.css);
    theme.set(next);
  };
  dialogs.subscribe(pauseTheme);
  onEvent('theme:on-active-changed', (next) => {
    isTold = true;
    show(next);
  });
  const active = await request('theme:get-active');
  if (!isTold) show(active);
}
