import './reports.css';
import { useEffect, useState } from 'react';
import { quietly, request } from '../../backend/backend';
import { Field, LongText } from '../../components/Fields';
import { FormWindow } from '../../components/FormWindow';
import { Switch } from '../../components/Setting';
import { t } from '../../texts';
import { expectSent, NoService, useService } from './sending';

export default function ProblemReportWindow() {
  const [description, setDescription] = useState('');
  const [email, setEmail] = useState('');
  const [attachLogs, setAttachLogs] = useState(false);
  const [logs, setLogs] = useState<{ name: string; content: string }[] | null>(null);
  const hasService = useService();
  useEffect(
    () => quietly(request('app:preview-problem-report-logs').then(({ files }) => setLogs(files))),
    [],
  );
  return (
    <FormWindow
      title={t('window.problemReport')}
      action={t('report.send')}
      busyAction={t('report.sending')}
      thanks={t('report.thanks')}
      // The report contains logs. It can only be sent once they are loaded, so that the user can read them
      // first.
      isReady={hasService && !!logs}
      submit={async () => {
        if (!description.trim()) throw new Error(t('report.descriptionRequired'));
        if (!email.trim()) throw new Error(t('report.emailRequired'));
        if (!attachLogs) throw new Error(t('report.logsRequired'));
        await expectSent(request('app:send-problem-report', { description, email, attachLogs }));
      }}
    >
      {!hasService && <NoService />}
      <Field label={t('report.problem')}>
        <LongText
          rows={6}
          autoFocus
          longest={7000}
          value={description}
          onChange={({ target }) => setDescription(target.value)}
        />
      </Field>
      <Field label={t('report.email')}>
        <input
          type="text"
          inputMode="email"
          value={email}
          onChange={({ target }) => setEmail(target.value)}
        />
      </Field>
      <Switch
        title={t('report.attachLogs')}
        hint={t('report.redacted')}
        isOn={attachLogs}
        onChange={setAttachLogs}
      />
      {logs?.map(({ name, content }) => (
        <details key={name}>
          <summary>{name}</summary>
          <pre dir="ltr" className="log-text" tabIndex={0}>
            {content}
          </pre>
        </details>
      ))}
    </FormWindow>
  );
}
