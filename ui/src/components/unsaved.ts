import { useEffect } from 'react';
import { holdWindow } from '../backend/closing';
import { openDialog } from '../stores/dialogs';
import { t } from '../texts';

const unsaved = new Set<object>();
let nothingIsLeft = () => {};

// Sets the function that is called as soon as the page has no unsaved input. This function changes the page's
// language if the user has chosen a new one. It has to wait until no input is unsaved, because a new language
// replaces the whole page.
export const onNothingUnsaved = (act: () => void): void => void (nothingIsLeft = act);

const lasting = new Set<object>();
export const hasUnsaved = (): boolean => unsaved.size > 0;
export const mayRedrawPage = (): boolean => unsaved.size + lasting.size === 0;

function useMark(marks: Set<object>, isOn: boolean): void {
  useEffect(() => {
    if (!isOn) return;
    const mark = {};
    marks.add(mark);
    return () => {
      marks.delete(mark);
      setTimeout(() => mayRedrawPage() && nothingIsLeft());
    };
  }, [marks, isOn]);
}

// While `isUnsaved` is true, the user is asked before the window closes.
export function useUnsaved(isUnsaved: boolean): void {
  useMark(unsaved, isUnsaved);
  useEffect(() => (isUnsaved ? holdWindow() : undefined), [isUnsaved]);
}

// For components with a message that is shown only once. While such a component is visible, the page does not
// change its language. A new language would replace the whole page, and the message would disappear.
export const usePreventRedraw = (): void => useMark(lasting, true);

// Call this before something else replaces a form in the same window: the user is asked if the form has
// unsaved changes.
export function askBeforeLeaving(showNext: () => void): void {
  if (!hasUnsaved()) return showNext();
  openDialog({
    title: t('unsaved.title'),
    text: t('unsaved.text'),
    buttons: [{ label: t('unsaved.keep') }, { label: t('unsaved.discard'), kind: 'danger', run: showNext }],
  });
}
