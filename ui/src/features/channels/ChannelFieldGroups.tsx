import './channelEdit.css';
import { Choice } from '../../components/Choice';
import { MarkupEditor } from '../../components/markup/MarkupEditor';
import { Field, FormTabs, NumberField } from '../../components/Fields';
import { type Describe, plainValue, secretValue } from '../../components/useEditing';
import { PasswordField } from '../../components/PasswordField';
import { IconField } from '../icons/IconField';
import type { ChannelDetails, NeededPowers } from '../../backend/info';
import { t, type TextKey } from '../../texts';

export type ChannelFields = Omit<
  ChannelDetails,
  'channelId' | 'siblings' | 'passwordSet' | 'neededPowers'
> & {
  passwordSet?: boolean;
  // True if the saved channel is the server's default channel. The user cannot turn this off here, but only
  // by making another channel the default.
  wasDefault?: boolean;
  // Whether the saved channel is permanent or semi-permanent. If the user makes it temporary, they are warned
  // that its files may be lost.
  wasKept?: boolean;
  password?: string; // '' removes the password, undefined keeps it
  neededPowers?: NeededPowers | null; // undefined = a new channel, null = could not be read
};

interface ChannelFieldGroupsProps {
  form: ChannelFields;
  siblings: { id: string; name: string }[];
  connectionId: string;
  types?: readonly ChannelFields['channelType'][]; // the types that the user may create
  // True if the user has no right to choose all settings of a new channel. The server then chooses each
  // setting that the user does not change.
  isRestDecided?: boolean;
  change: (part: Partial<ChannelFields>) => void;
}

export const channelTypes = ['temporary', 'semi-permanent', 'permanent'] as const;
const codecs = ['Speex Narrowband', 'Speex Wideband', 'Speex Ultra-Wideband', 'CELT Mono'];
const powers = [
  'join',
  'view',
  'subscribe',
  'descriptionView',
  'modify',
  'delete',
  'browse',
  'upload',
  'download',
  'rename',
  'directoryCreate',
] as const;

const labels: Partial<Record<string, TextKey>> = {
  channelType: 'channelEdit.type',
  orderAfterChannelId: 'channelEdit.position',
  iconId: 'channelEdit.icon',
  isDefault: 'channelEdit.default',
  codecQuality: 'channelEdit.quality',
  neededTalkPower: 'channelEdit.talkPower',
  maxFamilyClients: 'channelEdit.family',
};

export const describeField: Describe = ([key = '', part], value) => [
  t(labels[key] ?? (`channelEdit.${part ? `power.${part}` : key}` as TextKey)),
  key === 'channelType'
    ? t(`channelEdit.type.${value as ChannelFields['channelType']}`)
    : key === 'password'
      ? secretValue(value)
      : plainValue(value),
];

export function ChannelFieldGroups(props: ChannelFieldGroupsProps) {
  const { form, connectionId, isRestDecided, change } = props;
  const groups = [
    {
      id: 'common',
      title: t('channelEdit.common'),
      content: <Common {...props} />,
    },
    {
      id: 'description',
      title: t('channelEdit.description'),
      isWhole: true,
      content: (
        <MarkupEditor
          label={t('channelEdit.description')}
          text={form.description}
          connectionId={connectionId}
          onChange={(description) => change({ description })}
        />
      ),
    },
    { id: 'more', title: t('channelEdit.more'), content: <More {...{ form, isRestDecided, change }} /> },
  ];
  const rights = {
    id: 'powers',
    title: t('channelEdit.powers'),
    content: <Powers powers={form.neededPowers ?? null} change={change} />,
  };
  return (
    <FormTabs
      label={t('form.groups')}
      tabs={form.neededPowers === undefined ? groups : [...groups, rights]}
    />
  );
}

function Common({ form, siblings, connectionId, types = channelTypes, change }: ChannelFieldGroupsProps) {
  const last = siblings.at(-1)?.id;
  return (
    <>
      <Field label={t('channelEdit.name')}>
        <input
          type="text"
          required
          autoFocus
          maxLength={40}
          value={form.name}
          onChange={({ target }) => change({ name: target.value })}
        />
      </Field>
      <Field label={t('channelEdit.topic')}>
        <input
          type="text"
          maxLength={255}
          value={form.topic}
          onChange={({ target }) => change({ topic: target.value })}
        />
      </Field>
      <PasswordField
        label={t('channelEdit.password')}
        password={form.password}
        isSet={form.passwordSet === true}
        onChange={(password) => change({ password })}
      />
      <div className="field">
        <span>{t('channelEdit.type')}</span>
        <Choice
          label={t('channelEdit.type')}
          value={form.channelType}
          options={types.map((type) => ({ value: type, label: t(`channelEdit.type.${type}`) }))}
          onChange={(channelType) => change({ channelType })}
        />
      </div>
      {form.wasKept && form.channelType === 'temporary' && (
        <p className="hint wide">{t('channelEdit.filesGo')}</p>
      )}
      <Field label={t('channelEdit.maxClients')}>
        <NumberField
          value={form.maxClients}
          none={{ value: 'unlimited', label: t('channelEdit.unlimited') }}
          onChange={(maxClients) => change({ maxClients })}
        />
      </Field>
      <div className="field">
        <span>{t('channelEdit.position')}</span>
        <Choice
          label={t('channelEdit.position')}
          value={form.orderAfterChannelId}
          options={[
            { value: '', label: t('channelEdit.first') },
            ...siblings.map(({ id, name }) => ({
              value: id,
              label: id === last ? t('channelEdit.last') : t('channelEdit.after', { name }),
            })),
          ]}
          onChange={(orderAfterChannelId) => change({ orderAfterChannelId })}
        />
      </div>
      <div className="field">
        <span>{t('channelEdit.icon')}</span>
        <IconField
          label={t('channelEdit.icon')}
          connectionId={connectionId}
          value={form.iconId}
          onChange={(iconId) => change({ iconId })}
        />
      </div>
    </>
  );
}

type PartProps = Omit<ChannelFieldGroupsProps, 'siblings' | 'connectionId' | 'types'>;

function More({ form, isRestDecided, change }: PartProps) {
  const codecOptions = [
    { value: '4', label: t('channelEdit.codecVoice') },
    { value: '5', label: t('channelEdit.codecMusic') },
  ];
  // All codecs except 4 and 5 are obsolete. An old codec is only offered if the channel still uses it.
  if (!codecOptions.some(({ value }) => value === String(form.codec)))
    codecOptions.push({ value: String(form.codec), label: codecs[form.codec] ?? String(form.codec) });
  const hasFamilyLimit = typeof form.maxFamilyClients === 'number';
  return (
    <>
      {isRestDecided && <p className="hint wide">{t('channelEdit.restDecided')}</p>}
      <div className="field">
        <span>{t('channelEdit.codec')}</span>
        <Choice
          label={t('channelEdit.codec')}
          value={String(form.codec)}
          options={codecOptions}
          onChange={(codec) => change({ codec: Number(codec) })}
        />
      </div>
      <Field label={t('channelEdit.quality')}>
        <NumberField
          max={10}
          value={form.codecQuality}
          onChange={(codecQuality) => change({ codecQuality })}
        />
      </Field>
      <p className="hint wide">{t('channelEdit.qualityHint')}</p>
      <Field label={t('channelEdit.talkPower')}>
        <NumberField
          value={form.neededTalkPower}
          onChange={(neededTalkPower) => change({ neededTalkPower })}
        />
      </Field>
      <Field label={t('channelEdit.phoneticName')}>
        <input
          type="text"
          maxLength={30}
          value={form.phoneticName}
          onChange={({ target }) => change({ phoneticName: target.value })}
        />
      </Field>
      <div className="field">
        <span>{t('channelEdit.family')}</span>
        <Choice
          label={t('channelEdit.family')}
          value={hasFamilyLimit ? 'number' : (form.maxFamilyClients as 'inherited' | 'unlimited')}
          options={[
            { value: 'inherited', label: t('channelEdit.familyInherited') },
            { value: 'unlimited', label: t('channelEdit.unlimited') },
            { value: 'number', label: t('channelEdit.familyNumber') },
          ]}
          onChange={(kind) => change({ maxFamilyClients: kind === 'number' ? 10 : kind })}
        />
      </div>
      {hasFamilyLimit ? (
        <Field label={t('channelEdit.familyNumber')}>
          <NumberField
            value={form.maxFamilyClients as number}
            onChange={(maxFamilyClients) => change({ maxFamilyClients })}
          />
        </Field>
      ) : (
        <span />
      )}
      {form.channelType === 'temporary' && form.neededPowers !== undefined && (
        <Field label={t('channelEdit.deleteDelay')}>
          <NumberField value={form.deleteDelay} onChange={(deleteDelay) => change({ deleteDelay })} />
        </Field>
      )}
      <div className="wide">
        <label className="check">
          <input
            type="checkbox"
            checked={form.isDefault}
            disabled={form.wasDefault}
            onChange={({ target }) => change({ isDefault: target.checked })}
          />
          {t('channelEdit.default')}
        </label>
      </div>
    </>
  );
}

interface PowersProps {
  powers: NeededPowers | null;
  change: PartProps['change'];
}

function Powers({ powers: known, change }: PowersProps) {
  return (
    <>
      <p className="hint wide">{t(known ? 'channelEdit.powersHint' : 'channelEdit.powersUnread')}</p>
      <div className="powers wide">
        {powers.map((power) => (
          <Field key={power} label={t(`channelEdit.power.${power}`)}>
            {known ? (
              <NumberField
                min={-1}
                value={known[power]}
                onChange={(value) => change({ neededPowers: { ...known, [power]: value } })}
              />
            ) : (
              <input type="text" disabled value="" placeholder="–" />
            )}
          </Field>
        ))}
      </div>
    </>
  );
}
