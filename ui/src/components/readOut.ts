import { isFirstRender } from '../stores/firstRender';

const regions = '[role=status], [role=alert], [role=log], [aria-live]';

// The browser tells screen readers where the focus is, but not what changes elsewhere. Older browsers also
// fail to name an empty field clearly: they speak of the caret first. So while a screen reader runs, the
// program has it read out changes and the names of empty fields.
export function startReadingOut(): void {
  const { readOut } = window.kq;
  if (!readOut) return;
  const known = new WeakMap<Element, string>();
  const read = (element: HTMLElement) => {
    const text = element.innerText.replace(/\s+/g, ' ').trim();
    // What a window shows at first is not news. Logs are read out even then: they may say that the microphone
    // is open already.
    const isNews = !isFirstRender.get() || element.closest('[role=log]');
    if (text && text !== known.get(element) && isNews) readOut(text);
    known.set(element, text);
  };
  new MutationObserver((changes) => new Set(changes.flatMap(newsIn)).forEach(read)).observe(document.body, {
    subtree: true,
    childList: true,
    characterData: true,
  });
  if (Number(/Chrome\/(\d+)/.exec(navigator.userAgent)?.[1]) >= 122) return;
  document.addEventListener('focusin', ({ target, relatedTarget }) => {
    const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
    const dialogOf = (node: EventTarget | null) =>
      node instanceof Element ? node.closest('[role=dialog]') : null;
    // When a dialog opens, screen readers name the focused field by themselves. When a window opens, they
    // read only its title.
    const isTold = dialogOf(target) !== dialogOf(relatedTarget);
    if (isField && !target.value && !isTold) readOut(nameOf(target));
  });
}

// Returns the new entries of a log, and every other live region as a whole.
function newsIn({ target, addedNodes }: MutationRecord): HTMLElement[] {
  const place = target instanceof Element ? target : target.parentElement;
  const region = place?.closest<HTMLElement>(regions);
  const added = [...addedNodes].filter((node) => node instanceof HTMLElement);
  if (region) return region.getAttribute('role') === 'log' ? added : [region];
  return added.flatMap((each) => [
    ...(each.matches(regions) ? [each] : []),
    ...each.querySelectorAll<HTMLElement>(regions),
  ]);
}

const nameOf = (field: HTMLInputElement | HTMLTextAreaElement): string =>
  field.getAttribute('aria-label') ?? field.labels?.[0]?.innerText ?? field.placeholder;
