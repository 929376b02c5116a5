import { showFace } from './pictures/tipFace';

// Shows our own tooltips for every element with a `title`, because the browser's tooltips are always yellow.
// If a tooltip only repeats the element's name, use `data-tip` instead of `title`: screen readers would read
// out the name twice.
const delay = 500; // milliseconds until a tooltip opens

export function startTips(): void {
  const tip = document.createElement('div');
  tip.className = 'tip';
  tip.hidden = true;
  let owner: HTMLElement | null = null;
  let text = '';
  let timer = 0;
  let hideFace: (() => void) | undefined;

  function leave(): void {
    clearTimeout(timer);
    tip.hidden = true;
    hideFace = void hideFace?.();
    // Restores the element's `title` when the tooltip closes, unless a new one was set in the meantime.
    if (owner && !owner.title && !owner.dataset.tip) owner.title = text;
    owner = null;
  }
  // Whether the element already shows the tooltip's text in full. It needs no tooltip then.
  const isShown = (element: HTMLElement): boolean =>
    element.textContent === text &&
    [element, ...element.querySelectorAll('*')].every((each) => each.scrollWidth <= each.clientWidth);
  function show(x: number, y: number): void {
    if (!owner?.isConnected) return;
    // A click may have changed what the element does since the mouse entered it.
    text = owner.dataset.tip || owner.title || text;
    owner.title = '';
    if (isShown(owner) && !owner.dataset.face) return;
    tip.textContent = text;
    // In full screen, the browser only shows the children of the element that fills the screen. So the
    // tooltip is added there.
    (document.fullscreenElement ?? document.body).append(tip);
    hideFace = showFace(owner, tip);
    tip.hidden = false;
    const { width, height } = tip.getBoundingClientRect();
    const below = y + 20 + height < innerHeight ? y + 20 : y - height - 8;
    tip.style.transform = `translate(${Math.max(4, Math.min(x, innerWidth - width - 4))}px, ${Math.max(4, below)}px)`;
  }
  document.addEventListener('mouseover', ({ target, clientX, clientY }) => {
    if (owner?.contains(target as Node)) return;
    leave();
    const next = (target as Element).closest<HTMLElement>('[title], [data-tip]');
    text = next?.dataset.tip ?? next?.title ?? '';
    if (!next || !text) return;
    owner = next;
    next.title = '';
    let at = [clientX, clientY] as const;
    next.onmousemove = (event) => void (at = [event.clientX, event.clientY]);
    timer = window.setTimeout(() => show(...at), delay);
  });
  document.documentElement.addEventListener('mouseleave', leave);
  for (const event of ['mousedown', 'dragstart', 'keydown', 'wheel', 'blur'])
    window.addEventListener(event, leave, { passive: true });
}
