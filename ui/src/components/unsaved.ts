import { useEffect } from 'react';
import { holdWindow } from '../backend/closing';
import { openDialog } from '../stores/dialogs';
import { t } from '../texts';

const unsaved = new Set<object>();
let nothingIsLeft = () => {};

// For whatever would take away what is being written.
export const whenSaved = (act: () => void): void => void (nothingIsLeft = act);

// While `isUnsaved` holds, nobody closes the window without being asked.
export function useUnsaved(isUnsaved: boolean): void {
  useEffect(() => {
    if (!isUnsaved) return;
    const mark = {};
    unsaved.add(mark);
    const release = holdWindow();
    return () => {
      unsaved.delete(mark);
      release();
      setTimeout(() => mayBeginAfresh() && nothingIsLeft());
    };
  }, [isUnsaved]);
}

export const hasUnsaved = (): boolean => unsaved.size > 0;

// What is said only once: in another language the form would be back, and empty.
const lasting = new Set<object>();
export const mayBeginAfresh = (): boolean => unsaved.size + lasting.size === 0;
export function useLasting(): void {
  useEffect(() => {
    const mark = {};
    lasting.add(mark);
    return () => {
      lasting.delete(mark);
      setTimeout(() => mayBeginAfresh() && nothingIsLeft());
    };
  }, []);
}

// For whatever takes the place of a form in the same window.
export function leaveForm(showNext: () => void): void {
  if (!hasUnsaved()) return showNext();
  openDialog({
    title: t('unsaved.title'),
    text: t('unsaved.text'),
    buttons: [{ label: t('unsaved.keep') }, { label: t('unsaved.discard'), kind: 'danger', run: showNext }],
  });
}
