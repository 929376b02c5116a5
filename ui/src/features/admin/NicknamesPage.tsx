import { Pencil, Plus, Tag, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { onPastedLink } from '../../actions/connectLink';
import { errorText, request } from '../../backend/backend';
import { Choice } from '../../components/Choice';
import { EmptyState } from '../../components/EmptyState';
import { Failure } from '../../components/Failure';
import { Field, NumberField } from '../../components/Fields';
import { useForum } from '../../components/useForum';
import { openDialog, run } from '../../stores/dialogs';
import { cleanAddress } from '../../stores/serverAddress';
import { Store, useStore } from '../../stores/store';
import { formatDate, t } from '../../texts';
import type { NicknameForm, OwnNickname, OwnNicknames } from './channels';

// Short names for the user's own servers: others can enter such a name instead of the address. The names
// belong to the user's forum account.
export default function NicknamesPage() {
  const known = useForum();
  return (
    <>
      <p className="hint settings-intro">{t('nicknames.intro')}</p>
      {known?.user && <Names key={known.user.userId} />}
      {known && !known.user && (
        <div className="kq-card">
          <EmptyState Icon={Tag}>
            {t('failure.nicknameLogin')}
            {known.forum.address && (
              <button
                className="kq-btn"
                onClick={() => run(request('app:open-settings-window', { page: 'account' }))}
              >
                {t('account.logIn')}
              </button>
            )}
          </EmptyState>
        </div>
      )}
    </>
  );
}

function Names() {
  const [now, setNow] = useState<OwnNicknames | null>(null);
  const [failure, setFailure] = useState('');
  const read = () =>
    request('server-nicknames:list').then(setNow, (error: unknown) => setFailure(errorText(error)));
  useEffect(() => void read(), []);

  const edit = (known?: OwnNickname) =>
    askNickname(known, async (form) =>
      setNow(
        known
          ? await request('server-nicknames:update', { ...form, id: known.id })
          : await request('server-nicknames:create', form),
      ),
    );
  const remove = ({ id, nickname, host, port }: OwnNickname) =>
    openDialog({
      title: t('nicknames.deleteTitle', { name: nickname }),
      text: t('nicknames.deleteText', { address: `${host}:${port}` }),
      buttons: [
        { label: t('common.cancel') },
        {
          label: t('common.delete'),
          kind: 'danger',
          run: async () => setNow(await request('server-nicknames:delete', { id })),
        },
      ],
    });

  return (
    <>
      <Failure text={failure} />
      {now && (
        <div className="kq-card">
          {now.items.length === 0 && <EmptyState Icon={Tag}>{t('nicknames.none')}</EmptyState>}
          {now.items.map((item) => (
            <div key={item.id} className="setting">
              <div>
                <div>{item.nickname}</div>
                <div className="hint">
                  {item.host}:{item.port}
                  {item.expiresAt && ` · ${t('nicknames.until', { date: dateText(item.expiresAt) })}`}
                </div>
              </div>
              <button
                className="icon-btn"
                title={t('common.edit')}
                aria-label={`${t('common.edit')}: ${item.nickname}`}
                onClick={() => edit(item)}
              >
                <Pencil size={15} />
              </button>
              <button
                className="icon-btn"
                title={t('common.delete')}
                aria-label={`${t('common.delete')}: ${item.nickname}`}
                onClick={() => remove(item)}
              >
                <Trash2 size={15} />
              </button>
            </div>
          ))}
        </div>
      )}
      {now && (
        <div className="button-row start">
          <button className="kq-btn" disabled={now.items.length >= now.max} onClick={() => edit()}>
            <Plus size={15} aria-hidden />
            {t('nicknames.add')}
          </button>
          <span className="hint">{t('nicknames.limit', { max: now.max, days: now.expiry_days })}</span>
        </div>
      )}
    </>
  );
}

function dateText(text: string): string {
  const at = Date.parse(text.replace(' ', 'T'));
  return at ? formatDate(at, 'date') : text;
}

function askNickname(known: OwnNickname | undefined, save: (form: NicknameForm) => Promise<void>): void {
  const wish = new Store<NicknameForm>({
    nickname: known?.nickname ?? '',
    host: known?.host ?? '',
    port: known?.port ?? 9987,
    targetType: known?.targetType ?? 'domain',
  });
  openDialog({
    title: known ? t('nicknames.editTitle', { name: known.nickname }) : t('nicknames.add'),
    content: <NicknameFields wish={wish} />,
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('common.save'),
        kind: 'primary',
        run: () => save({ ...wish.get(), host: cleanAddress(wish.get().host) }),
      },
    ],
  });
}

function NicknameFields({ wish }: { wish: Store<NicknameForm> }) {
  const now = useStore(wish);
  return (
    <>
      <Field label={t('nicknames.name')}>
        <input
          type="text"
          value={now.nickname}
          required
          autoFocus
          minLength={2}
          maxLength={64}
          pattern="[A-Za-z0-9_\-]+"
          spellCheck={false}
          onChange={({ target }) => wish.change({ nickname: target.value })}
        />
      </Field>
      <div className="field">
        <span>{t('nicknames.kind')}</span>
        <Choice
          label={t('nicknames.kind')}
          value={now.targetType}
          options={[
            { value: 'domain', label: t('nicknames.domain') },
            { value: 'ip', label: t('nicknames.ip') },
          ]}
          onChange={(targetType) => wish.change({ targetType })}
        />
      </div>
      <Field label={t('connect.address')}>
        <input
          type="text"
          value={now.host}
          required
          spellCheck={false}
          onChange={({ target }) => wish.change({ host: target.value })}
          onPaste={onPastedLink(({ address }) => {
            const [, host = address, port = now.port] = /^([^:]+):(\d+)$/.exec(address) ?? [];
            wish.change({ host, port: Number(port) });
          })}
        />
      </Field>
      <Field label={t('nicknames.port')}>
        <NumberField value={now.port} min={1} max={65_535} onChange={(port) => wish.change({ port })} />
      </Field>
    </>
  );
}
