import { tellWindow } from '../backend/backend';
import { t } from '../texts';
import { usePreventRedraw } from './unsaved';

// Tells the user that a form's work is done, and replaces the form. Only needed if nothing else shows that
// the work has succeeded.
export function Thanks({ children }: { children: string }) {
  usePreventRedraw();
  return (
    <div className="small-form">
      <p role="status">{children}</p>
      <div className="button-row">
        <button className="kq-btn kq-btn-primary" autoFocus onClick={() => tellWindow('plugin:window|close')}>
          {t('common.close')}
        </button>
      </div>
    </div>
  );
}
