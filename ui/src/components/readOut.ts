import { isFirstRender } from '../stores/firstRender';

const regions = '[role=status], [role=alert], [role=log], [aria-live]';

// Makes screen readers read out texts that change. Some browsers tell screen readers only which element has
// the focus, and not that a text has changed. In older browsers, screen readers announce the caret of an
// empty field before the field's name, which is confusing. So this function reads out the field's name, too.
export function startReadingOut(): void {
  const { readOut } = window.kq;
  if (!readOut) return;
  const known = new WeakMap<Element, string>();
  const read = (element: HTMLElement) => {
    const text = element.innerText.replace(/\s+/g, ' ').trim();
    // Texts that a new window shows from the start are not read out, because nothing has changed. Logs are an
    // exception: their first text may warn that the microphone is already on.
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
    // When a dialog opens, screen readers read out the name of its focused field by themselves, so this
    // function does not repeat it. When a window opens, they read out only the window's title, so this
    // function reads out the field's name.
    const isTold = dialogOf(target) !== dialogOf(relatedTarget);
    if (isField && !target.value && !isTold) readOut(nameOf(target));
  });
}

// Returns the elements that have to be read out after a change. In a log these are the new entries, in other
// live regions the whole region.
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
