import { createRoot } from 'react-dom/client';
import { flushSync } from 'react-dom';
import { Choice } from './Choice';
import { Field, FormTabs, NumberField } from './Fields';
import { Switch } from './Setting';
import { WindowFrame } from './WindowFrame';
import { t } from '../texts';

// Renders the components that most windows use, once and out of sight. So their code is compiled and the
// fonts are loaded in advance.
export function warmUp(): void {
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  const title = t('settings.windowTitle');
  flushSync(() =>
    root.render(
      <WindowFrame title={title}>
        <h2>{title}</h2>
        <section className="kq-card">
          <Choice label={title} value="" options={[{ value: '', label: title }]} onChange={() => {}} />
          <Switch title={title} hint={title} isOn onChange={() => {}} />
          <Field label={title}>
            <input type="text" />
          </Field>
          <FormTabs
            label={title}
            tabs={[
              { id: 'first', title, content: <NumberField value={1} onChange={() => {}} /> },
              { id: 'second', title, content: null },
            ]}
          />
          <button className="kq-btn kq-btn-primary">{title}</button>
        </section>
      </WindowFrame>,
    ),
  );
  place.getBoundingClientRect(); // forces the browser to calculate the layout
  root.unmount();
  place.remove();
}
