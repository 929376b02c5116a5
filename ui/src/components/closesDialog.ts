// Whether a click beside a dialog closes it. A click on a notice is only meant for the notice.
export const closesDialog = (clicked: Element): boolean => !clicked.closest('.notices');
