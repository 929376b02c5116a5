import { formatNumber, t } from '../texts';

const endless = 2_147_483_647; // a `max` of this number means that there is no limit

function errorAbout({ validity, validationMessage, min, max }: HTMLInputElement): string {
  if (validity.customError) return validationMessage;
  if (validity.valueMissing && !validity.badInput) return t('common.fillIn');
  if (validity.stepMismatch) return t('common.wholeNumber');
  if (!min) return t('common.doesNotFit');
  const [least, most] = [min, max].map((limit) => formatNumber(Number(limit), {}));
  return max && Number(max) < endless
    ? t('common.fromTo', { least: least!, most: most! })
    : t('common.atLeast', { least: least! });
}

// Shows below a field what is wrong with its value. The browser's own message would have the language and the
// colours of the system.
export function startFieldErrors(): void {
  const bubble = document.createElement('div');
  bubble.className = 'tip complaint';
  bubble.setAttribute('role', 'alert');
  bubble.dataset.liveAnnouncer = ''; // screen readers read it even while a dialog is open
  let hasMoved = () => true; // whether scrolling has moved the field away from its error message
  const isWrong = (each: Element) =>
    each instanceof HTMLElement &&
    each.offsetParent !== null &&
    (each as HTMLInputElement).validity?.valid === false;

  document.addEventListener(
    'invalid',
    (event) => {
      const field = event.target as HTMLInputElement;
      if (field.offsetParent === null) return; // the field is on a hidden tab: the form opens that tab first
      event.preventDefault();
      // Only the first invalid field of a form gets an error message.
      if ([...(field.form?.elements ?? [])].find(isWrong) !== field) return;
      field.focus();
      bubble.textContent = errorAbout(field);
      document.body.append(bubble);
      const { left, bottom, top } = field.getBoundingClientRect();
      hasMoved = () => field.getBoundingClientRect().top !== top;
      const { width, height } = bubble.getBoundingClientRect();
      const below = bottom + 4 + height < innerHeight ? bottom + 4 : top - height - 4;
      bubble.style.transform = `translate(${Math.max(4, Math.min(left, innerWidth - width - 4))}px, ${below}px)`;
    },
    true,
  );
  const leave = () => bubble.remove();
  for (const event of ['input', 'focusout']) document.addEventListener(event, leave, true);
  // Scrolling closes the error message only if the field has moved on the screen. Otherwise the message would
  // close at once: when a field gets the focus, the browser may scroll the page or the field's text.
  document.addEventListener('scroll', () => hasMoved() && leave(), true);
  window.addEventListener('resize', leave);
}
