import { isFirstPicture } from '../stores/firstPicture';

const regions = '[role=status], [role=alert], [role=log], [aria-live]';

// The browser tells screen readers where the user is, but not what changes elsewhere, and an older one not well which
// empty field he comes to: it speaks of the caret there first. While a reader runs, the program has it say both.
export function startReadingOut(): void {
  const { readOut } = window.kq;
  if (!readOut) return;
  const known = new WeakMap<Element, string>();
  const read = (element: HTMLElement) => {
    const text = element.innerText.replace(/\s+/g, ' ').trim();
    // What a window shows first is no news, unless it is said to him: his microphone may be open already.
    const isNews = !isFirstPicture.get() || element.closest('[role=log]');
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
    // Of a dialog that opens they tell by themselves, with the field that has the focus; of a window only its title.
    const isTold = dialogOf(target) !== dialogOf(relatedTarget);
    if (isField && !target.value && !isTold) readOut(nameOf(target));
  });
}

// Of a log what is new, of everything else the whole.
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
