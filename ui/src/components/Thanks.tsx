import { tellWindow } from '../backend/backend';
import { t } from '../texts';
import { usePreventRedraw } from './unsaved';

// Replaces a form after its work is done, if nothing else shows that it worked.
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
