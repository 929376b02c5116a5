import { useEffect, useState } from 'react';
import { quietly, request } from '../../backend/backend';
import { t } from '../../texts';
import type { ReportAnswer } from './channels';

// If a report was not sent, this throws an error with a text that helps the user.
export async function expectSent(sending: Promise<ReportAnswer>): Promise<void> {
  const { ok, error, message, logsAreOpen } = await sending;
  if (ok) return;
  if (error === 'email_invalid') throw new Error(t('report.emailInvalid'));
  if (error === 'description_required') throw new Error(t('report.descriptionRequired'));
  if (error === 'no_files') throw new Error(t('report.noLogs'));
  if (error === 'no_service') throw new Error(t('report.noService'));
  throw new Error(
    [t('report.byHand'), logsAreOpen && t('report.logsOpen'), message].filter(Boolean).join('\n'),
  );
}

// Whether the program can send reports. If not, the page says so at once, before the user has written a long
// text.
export function useService(): boolean {
  const [isThere, setThere] = useState(true);
  useEffect(() => quietly(request('app:can-send-reports').then(setThere)), []);
  return isThere;
}

export const NoService = () => <p className="failure">{t('report.noService')}</p>;
