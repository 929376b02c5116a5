import { useState } from 'react';
import { request } from '../../backend/backend';
import { Field } from '../../components/Fields';
import { FormWindow } from '../../components/FormWindow';
import { onServer } from '../../stores/servers';
import { t } from '../../texts';
import { useServer } from '../../components/ServerWindow';
import type { WindowProps } from '../feature';
import { botIdOf } from './bots';
import { useBot } from './useBot';

export default function AddSongWindow({ params }: WindowProps) {
  const server = useServer(params);
  const bot = useBot(server, params.get('botId'));
  const [address, setAddress] = useState('');
  const url = address.trim();
  return (
    <FormWindow
      title={bot ? t('bot.addSongTo', { name: bot.meta.nickname }) : t('window.botAddSong')}
      action={t('bot.add')}
      busyAction={t('bot.adding')}
      isReady={Boolean(server && bot && url)}
      submit={() => request('bot:add-song', { ...onServer(server!), botId: botIdOf(server!, bot!), url })}
    >
      <Field label={t('bot.address')}>
        <input
          type="text"
          inputMode="url"
          placeholder="https://"
          value={address}
          autoFocus
          spellCheck={false}
          autoComplete="off"
          onChange={({ target }) => setAddress(target.value)}
        />
      </Field>
    </FormWindow>
  );
}
