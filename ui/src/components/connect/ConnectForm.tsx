import './connect.css';
import { type FormEvent, type InputHTMLAttributes, useEffect, useRef, useState } from 'react';
import { onPastedLink, partsOf, readLink } from '../../actions/connectLink';
import type { ConnectLink } from '../../backend/app';
import { errorKind, errorText, errorWords } from '../../backend/backend';
import type { ConnectPayload } from '../../backend/connection';
import { wayOut } from '../../stores/dialogs';
import { cleanAddress, isSameServer } from '../../stores/serverAddress';
import type { Server, ServerStatus } from '../../stores/servers';
import { changeSettings, settings } from '../../stores/settings';
import { Store, useStore } from '../../stores/store';
import { say, t, type TextKey, withEndOfBan, type Words } from '../../texts';
import { Failure } from '../Failure';
import { useWork } from '../useWork';
import { ConnectButtons } from './ConnectButtons';
import { ForumAccountField, useForumAccount } from './ForumAccountField';
import { IdentityField } from './IdentityField';
import { useEntered } from './useEntered';

interface ConnectFormProps {
  connect: (payload: ConnectPayload) => Promise<void>; // if it fails, the form shows the error
  tab?: Server | null; // if this tab has failed to connect, the form shows what the user had entered
  onResize?: () => void; // called when the form has become taller or shorter
}

type Field = 'address' | 'nickname' | 'password' | 'defaultChannel' | 'channelPassword' | 'privilegeKey';

// The errors that concern one field of the form. The keys are the names of the error texts. The values are
// the fields that are then marked as wrong.
const mistakes: Record<string, Field> = {
  'failure.addressUnknown': 'address',
  'failure.serverNameUnknown': 'address',
  'failure.nobodyThere': 'address',
  'failure.serverSilent': 'address',
  'refusal.serverPassword': 'password',
  'refusal.nicknameTaken': 'nickname',
};

// Removes the values that belong to one server, such as its password. They must not be sent to another
// server.
const withoutServer = ({ identityId, keepsActiveIdentity, newTab, nickname }: ConnectPayload) => ({
  identityId: keepsActiveIdentity ? undefined : identityId,
  newTab,
  nickname,
});

const noStatus = new Store<ServerStatus | null>(null);

export function ConnectForm({ connect, tab, onResize }: ConnectFormProps) {
  const { values, setValues, filledFrom, hadPassword, setHadPassword } = useEntered(tab);
  const { lastAddresses, accountShownAt } = useStore(settings);
  const [showMore, setShowMore] = useState(false);
  const [failed, setFailed] = useState<Words>('');
  // Whether the user has typed the nickname. Only then it is stored in the settings, and not if it comes from
  // a link.
  const hasSaidName = useRef(false);
  const [help, setHelp] = useState<ReturnType<typeof wayOut>>();
  const { busy, error, work } = useWork((reason) => {
    setFailed(withEndOfBan(errorWords(reason)));
    setHelp(wayOut(reason));
    // The identity no longer exists. The additional fields are shown, so that the user can choose another
    // one.
    if (errorKind(reason) === 'identity-gone') setShowMore(true);
    return errorText(reason);
  });
  const status = useStore<ServerStatus | null>(tab?.status ?? noStatus);
  const isBusy = busy || status?.state === 'connecting';
  const failure = isBusy ? '' : status ? status.error : error && failed;
  const mistake = typeof failure === 'string' ? undefined : mistakes[failure.key];
  const account = useForumAccount();
  const showsAccount =
    values.useForumIdentity ?? accountShownAt.some((known) => isSameServer(known, values.address));

  useEffect(() => onResize?.(), [showMore, failure, account === null]);
  // Fills the form from a link. The user sees every value of the link before connecting, also those of fields
  // that are usually hidden.
  function take(link: ConnectLink, before = ''): void {
    const { nickname, ...rest } = partsOf(link, before);
    setValues((entered) => ({
      ...(isSameServer(link.address, before) ? entered : withoutServer(entered)),
      ...rest,
      nickname: nickname ?? entered.nickname,
    }));
    if (nickname) hasSaidName.current = false;
    if (rest.defaultChannel || rest.channelPassword || rest.privilegeKey) setShowMore(true);
  }
  // Shows the additional fields if they still contain a password, a privilege key or an identity from a
  // failed attempt. If the user now enters another server's address, they can see what would be sent to that
  // server.
  useEffect(() => {
    const { channelPassword, privilegeKey, identityId, keepsActiveIdentity } = values;
    if (channelPassword || privilegeKey || (identityId && keepsActiveIdentity)) setShowMore(true);
  }, [filledFrom]);
  const form = useRef<HTMLFormElement>(null);
  const select = (name: Field) => form.current!.querySelector<HTMLInputElement>(`[name=${name}]`)!.select();
  useEffect(() => select('address'), []);
  // Selects the field with the mistake, so that typing replaces its text. But not if the user has typed or
  // changed to another field during the attempt: what they type may be a password.
  const writes = useRef(false);
  const leftFrom = useRef<Element | null>(null);
  useEffect(() => {
    if (!isBusy) return;
    writes.current = false;
    leftFrom.current = document.activeElement;
  }, [isBusy]);
  useEffect(() => {
    const { activeElement } = document;
    const isElsewhere =
      leftFrom.current && activeElement !== leftFrom.current && activeElement?.matches('.connect-form input');
    if (mistake && !writes.current && !isElsewhere) select(mistake);
  }, [failure, filledFrom]);

  function chooseAddress(address: string): void {
    if (!isSameServer(address, values.address)) setValues({ ...withoutServer(values), address });
    form.current!.querySelector<HTMLElement>('[type=submit]')!.focus(); // so that Enter connects
  }

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (isBusy) return;
    const link = await readLink(values.address);
    if (link) return take(link);
    const address = cleanAddress(values.address);
    setHadPassword(Boolean(values.password));
    changeSettings({ firstStartDone: true, ...(hasSaidName.current && { nickname: values.nickname }) });
    void work(() => connect({ ...values, address, useForumIdentity: account ? showsAccount : undefined }));
  }

  const field = (name: Field, label: TextKey, more: object = {}) => (
    <ConnectField
      name={name}
      label={label}
      value={values[name] ?? ''}
      change={(value) => {
        hasSaidName.current ||= name === 'nickname';
        writes.current = true;
        setValues({ ...values, [name]: value });
      }}
      mistake={mistake === name ? failure : ''}
      // If the last attempt had no password, the form asks for one. It must not say that the password was
      // wrong.
      isAsked={name === 'password' && !hadPassword}
      {...more}
    />
  );

  return (
    <form ref={form} className="connect-form" onSubmit={(event) => void submit(event)}>
      <div className="connect-fields">
        {field('address', 'connect.address', {
          required: true,
          autoFocus: true,
          placeholder: t('connect.addressExample'),
          spellCheck: false,
          onPaste: onPastedLink(take),
        })}
        {field('nickname', 'connect.nickname', { required: true, maxLength: 30, spellCheck: false })}
        {field('password', 'connect.password', { placeholder: t('connect.ifNeeded') })}
      </div>
      {lastAddresses.length > 1 && <LastAddresses addresses={lastAddresses} choose={chooseAddress} />}
      <ForumAccountField
        account={account}
        value={showsAccount}
        onChange={(useForumIdentity) => setValues({ ...values, useForumIdentity })}
      />
      {!mistake && <Failure text={say(failure)} action={status ? undefined : help} />}
      <ConnectButtons
        tab={tab}
        isBusy={isBusy}
        showMore={showMore}
        setShowMore={setShowMore}
        newTab={values.newTab}
        setNewTab={(newTab) => setValues({ ...values, newTab })}
      />
      {/* The additional fields are below the button that shows them, so that the button stays under the
          pointer. */}
      {showMore && (
        <div className="connect-fields">
          {field('defaultChannel', 'connect.channel')}
          {field('channelPassword', 'connect.channelPassword')}
          {field('privilegeKey', 'connect.privilegeKey')}
          <IdentityField
            value={values.identityId}
            onChange={(identityId) => setValues({ ...values, identityId, keepsActiveIdentity: undefined })}
          />
        </div>
      )}
    </form>
  );
}

interface ConnectFieldProps extends Omit<InputHTMLAttributes<HTMLInputElement>, 'name'> {
  name: Field;
  label: TextKey;
  value: string;
  change: (value: string) => void;
  mistake: Words; // what is wrong with this field
  // If true, `mistake` is only a hint: the server asks for a password that the user has not entered yet.
  isAsked: boolean;
}

function ConnectField({ name, label, change, mistake, isAsked, ...more }: ConnectFieldProps) {
  return (
    <label className="field">
      <span>{t(label)}</span>
      <input
        name={name}
        type={/password/i.test(name) ? 'password' : 'text'}
        onChange={({ target }) => change(target.value)}
        aria-invalid={Boolean(mistake) && !isAsked}
        {...more}
      />
      {mistake && !isAsked && <Failure text={say(mistake)} />}
      {mistake && isAsked && (
        <p className="hint" role="alert">
          {t('connect.passwordNeeded')}
        </p>
      )}
    </label>
  );
}

function LastAddresses({ addresses, choose }: { addresses: string[]; choose: (address: string) => void }) {
  return (
    <p className="last-addresses">
      <span className="hint">{t('connect.last')}</span>
      {addresses.map((address) => (
        <button key={address} type="button" className="link-btn" onClick={() => choose(address)}>
          {address}
        </button>
      ))}
    </p>
  );
}
