import type { ForumUser } from '../../backend/forum';
import { withoutControls, t } from '../../texts';
import { useForum } from '../useForum';

// The user's forum account, if they can prove to servers that it is theirs. Otherwise null.
export function useForumAccount(): ForumUser | null {
  const known = useForum();
  return known?.forum.canProve ? known.user : null;
}

interface ForumAccountFieldProps {
  account: ForumUser | null;
  value?: boolean;
  onChange: (isShown: boolean) => void;
}

export function ForumAccountField({ account, value = false, onChange }: ForumAccountFieldProps) {
  if (!account) return null;
  return (
    <label className="check" title={t('connect.forumAccountHint')}>
      <input type="checkbox" checked={value} onChange={(event) => onChange(event.target.checked)} />
      <span>
        {t('connect.forumAccount')} <bdi className="hint">{withoutControls(account.username)}</bdi>
      </span>
    </label>
  );
}
