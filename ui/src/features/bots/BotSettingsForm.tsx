import { request } from '../../backend/backend';
import type { ClientNode } from '../../backend/tree';
import { Choice } from '../../components/Choice';
import { Failure } from '../../components/Failure';
import { Field, NumberField } from '../../components/Fields';
import { useUnsaved } from '../../components/unsaved';
import { type Describe, plainValue, Unread, useEditing } from '../../components/useEditing';
import { useWork } from '../../components/useWork';
import { onServer, type Server } from '../../stores/servers';
import { t, type TextKey } from '../../texts';
import { useMay } from '../../stores/rights';
import { botIdOf, rights } from './bots';
import type { BotSettings } from './channels';

const switches = ['deletePlayed', 'notifySongChange', 'channelCommander', 'prioritySpeaker'] as const;
const replayModes = [0, 1, 2, 3];

const labels: Partial<Record<string, TextKey>> = {
  replayMode: 'bot.replay',
  maxPlaylistSize: 'bot.mostSongs',
};

const describeField: Describe = ([key = ''], value) => [
  t(labels[key] ?? (`bot.${key}` as TextKey)),
  key === 'replayMode' ? t(`bot.replay.${Number(value)}` as TextKey) : plainValue(value),
];

export function BotSettingsForm({ server, bot }: { server: Server; bot: ClientNode }) {
  const of = () => ({ ...onServer(server), botId: botIdOf(server, bot) });
  const editing = useEditing<BotSettings>(async () => request('bot:get-settings', of()), describeField);
  const { form, change, isChanged } = editing;
  const { busy, error, work } = useWork();
  const mayChange = useMay(server.id)(rights.change);
  useUnsaved(isChanged);
  if (!form) return <Unread editing={editing} />;
  const save = async () => {
    await editing.save((changes) => request('bot:edit-settings', { ...changes, ...of() }));
    editing.load();
  };
  return (
    <form
      className="small-form"
      onSubmit={(event) => {
        event.preventDefault();
        if (isChanged && !busy) void work(save);
      }}
    >
      {!mayChange && <p className="hint">{t('bot.onlyLook')}</p>}
      <fieldset className="bot-settings" disabled={!mayChange}>
        <Field label={t('bot.name')}>
          <input
            type="text"
            required
            maxLength={30}
            value={form.name}
            onChange={({ target }) => change({ name: target.value })}
          />
        </Field>
        <div className="field">
          <span>{t('bot.replay')}</span>
          <Choice
            label={t('bot.replay')}
            value={String(form.replayMode)}
            options={replayModes.map((mode) => ({
              value: String(mode),
              label: t(`bot.replay.${mode}` as TextKey),
            }))}
            onChange={(mode) => change({ replayMode: Number(mode) })}
          />
        </div>
        <Field label={t('bot.mostSongs')}>
          <NumberField
            value={form.maxPlaylistSize}
            min={1}
            none={{ value: 0, label: t('channelEdit.unlimited') }}
            onChange={(maxPlaylistSize) => change({ maxPlaylistSize })}
          />
        </Field>
        {switches.map((name) => (
          <label key={name} className="check">
            <input
              type="checkbox"
              checked={form[name]}
              onChange={({ target }) => change({ [name]: target.checked })}
            />
            {t(`bot.${name}`)}
          </label>
        ))}
      </fieldset>
      <Failure text={error || editing.failure} />
      {mayChange && (
        <div className="button-row">
          <button className="kq-btn kq-btn-primary" disabled={busy || !isChanged || !form.name.trim()}>
            {busy ? t('common.saving') : t('common.save')}
          </button>
        </div>
      )}
    </form>
  );
}
