import { formatNumber, t } from '../texts';

const endless = 2_147_483_647; // stands for "as much as you like"

function complaintAbout({ validity, validationMessage, min, max }: HTMLInputElement): string {
  if (validity.customError) return validationMessage;
  if (validity.valueMissing && !validity.badInput) return t('common.fillIn');
  if (validity.stepMismatch) return t('common.wholeNumber');
  if (!min) return t('common.doesNotFit');
  const [least, most] = [min, max].map((limit) => formatNumber(Number(limit), {}));
  return max && Number(max) < endless
    ? t('common.fromTo', { least: least!, most: most! })
    : t('common.atLeast', { least: least! });
}

// What does not fit into a field is said below it. The browser would do so in the language and the colours of the system.
export function startComplaints(): void {
  const bubble = document.createElement('div');
  bubble.className = 'tip complaint';
  bubble.setAttribute('role', 'alert');
  bubble.dataset.liveAnnouncer = ''; // it is read also above a question
  let hasMoved = () => true; // the field that it is about
  const isWrong = (each: Element) =>
    each instanceof HTMLElement &&
    each.offsetParent !== null &&
    (each as HTMLInputElement).validity?.valid === false;

  document.addEventListener(
    'invalid',
    (event) => {
      const field = event.target as HTMLInputElement;
      if (field.offsetParent === null) return; // the form shows its page first
      event.preventDefault();
      if ([...(field.form?.elements ?? [])].find(isWrong) !== field) return; // one thing after the other
      field.focus();
      bubble.textContent = complaintAbout(field);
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
  // The way to a field scrolls, too, and a long text within it.
  document.addEventListener('scroll', () => hasMoved() && leave(), true);
  window.addEventListener('resize', leave);
}
