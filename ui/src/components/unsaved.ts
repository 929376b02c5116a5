import { useEffect } from 'react';
import { holdWindow } from '../backend/closing';
import { openDialog } from '../stores/dialogs';
import { t } from '../texts';

const unsaved = new Set<object>();
let nothingIsLeft = () => {};

// For whatever would take away what is being written.
export const whenSaved = (act: () => void): void => void (nothingIsLeft = act);

const lasting = new Set<object>();
export const hasUnsaved = (): boolean => unsaved.size > 0;
export const mayBeginAfresh = (): boolean => unsaved.size + lasting.size === 0;

function useMark(marks: Set<object>, isOn: boolean): void {
  useEffect(() => {
    if (!isOn) return;
    const mark = {};
    marks.add(mark);
    return () => {
      marks.delete(mark);
      setTimeout(() => mayBeginAfresh() && nothingIsLeft());
    };
  }, [marks, isOn]);
}

// While `isUnsaved` holds, nobody closes the window without being asked.
export function useUnsaved(isUnsaved: boolean): void {
  useMark(unsaved, isUnsaved);
  useEffect(() => (isUnsaved ? holdWindow() : undefined), [isUnsaved]);
}

// For what is said only once: in another language the form would be back, and empty.
export const useLasting = (): void => useMark(lasting, true);

// For whatever takes the place of a form in the same window.
export function leaveForm(showNext: () => void): void {
  if (!hasUnsaved()) return showNext();
  openDialog({
    title: t('unsaved.title'),
    text: t('unsaved.text'),
    buttons: [{ label: t('unsaved.keep') }, { label: t('unsaved.discard'), kind: 'danger', run: showNext }],
  });
}
