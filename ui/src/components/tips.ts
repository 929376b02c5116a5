import { showFace } from './pictures/tipFace';

// The browser's own tips are yellow, whatever the window looks like. These take the place of every `title`. What only says
// again what a screen reader is told by the name is a `data-tip`: titles are read out, too.
const delay = 500; // milliseconds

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
    // It may have got a new one meanwhile.
    if (owner && !owner.title && !owner.dataset.tip) owner.title = text;
    owner = null;
  }
  // A name that stands there whole needs no tip that repeats it.
  const isShown = (element: HTMLElement): boolean =>
    element.textContent === text &&
    [element, ...element.querySelectorAll('*')].every((each) => each.scrollWidth <= each.clientWidth);
  function show(x: number, y: number): void {
    if (!owner?.isConnected || (isShown(owner) && !owner.dataset.face)) return;
    tip.textContent = text;
    (document.fullscreenElement ?? document.body).append(tip); // nothing else is seen then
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
