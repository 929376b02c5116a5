import './account.css';
import { CircleUserRound, LogOut } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { errorText, request } from '../../backend/backend';
import type { ForumUser } from '../../backend/forum';
import { Failure } from '../../components/Failure';
import { Field } from '../../components/Fields';
import { openLink } from '../../components/markup/Markup';
import { OutsidePicture } from '../../components/OutsidePicture';
import { useForum } from '../../components/useForum';
import { useWork } from '../../components/useWork';
import { run } from '../../stores/dialogs';
import { withoutControls, t } from '../../texts';
import { BadgeCards } from './BadgeCards';

// The page for the user's account at the forum of the program's maker. If the user is not logged in there, it
// shows the form to log in.
export default function AccountPage() {
  const known = useForum();
  if (!known) return null;
  const { forum, user } = known;
  if (user)
    return (
      <>
        <UserCard user={user} canProve={forum.canProve} />
        <BadgeCards key={user.userId} />
      </>
    );
  return <LoginForm address={forum.address} />;
}

function UserCard({ user, canProve }: { user: ForumUser; canProve: boolean }) {
  const marks = [user.isStaff && t('account.staff'), user.isPremium && t('account.premium')];
  return (
    <section className="kq-card">
      <div className="setting account">
        <OutsidePicture url={user.avatarUrl} alt="">
          <CircleUserRound size={40} strokeWidth={1.25} aria-hidden />
        </OutsidePicture>
        <div>
          <bdi>{withoutControls(user.username)}</bdi>
          <div className="hint">{[...marks, user.email].filter(Boolean).join(' · ')}</div>
        </div>
        <button className="kq-btn" onClick={() => run(request('forum:logout'))}>
          <LogOut size={15} aria-hidden />
          {t('account.logOut')}
        </button>
      </div>
      {!canProve && <p className="hint">{t('account.noKeys')}</p>}
    </section>
  );
}

function LoginForm({ address }: { address: string }) {
  const [username, setUsername] = useState('');
  const [password, setPassword] = useState('');
  const { busy, error, work } = useWork(errorText);

  function submit(event: FormEvent): void {
    event.preventDefault();
    if (!busy) void work(() => request('forum:login', { username: username.trim(), password }));
  }

  return (
    <form className="kq-card spacious account-login" onSubmit={submit}>
      <p className="hint">
        {t('account.intro')}{' '}
        <a href={address} onClick={openLink}>
          {address.replace(/^\w+:\/\//, '')}
        </a>
      </p>
      <Field label={t('account.name')}>
        <input
          type="text"
          value={username}
          required
          spellCheck={false}
          onChange={({ target }) => setUsername(target.value)}
        />
      </Field>
      <Field label={t('account.password')}>
        <input
          type="password"
          value={password}
          required
          onChange={({ target }) => setPassword(target.value)}
        />
      </Field>
      <Failure text={error} />
      <button type="submit" className="kq-btn kq-btn-primary" disabled={busy}>
        {t(busy ? 'account.loggingIn' : 'account.logIn')}
      </button>
    </form>
  );
}
