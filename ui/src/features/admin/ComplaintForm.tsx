import { useState } from 'react';
import { request } from '../../backend/backend';
import { LongText } from '../../components/Fields';
import { onServer } from '../../stores/servers';
import { t } from '../../texts';
import type { ToolProps } from './tool';
import { databaseIdOf } from './groups';
import { peopleOf } from './open';
import { PeopleForm } from './PeopleForm';

export function ComplaintForm({ server, params }: ToolProps) {
  const [message, setMessage] = useState('');
  return (
    <PeopleForm
      server={server}
      people={peopleOf(params)}
      about={t('complaint.about')}
      action={t('complaint.send')}
      thanks={t('complaint.thanks')}
      isReady={message.trim() !== ''}
      send={async ({ uid }) =>
        request('connection:add-complaint', {
          ...onServer(server),
          targetDatabaseId: await databaseIdOf(server, uid),
          message: message.trim(),
        })
      }
    >
      <label className="field tall">
        <span>{t('complaint.text')}</span>
        <LongText
          autoFocus
          value={message}
          longest={200}
          onChange={({ target }) => setMessage(target.value)}
        />
      </label>
      <p className="hint">{t('complaint.hint')}</p>
    </PeopleForm>
  );
}
