import { useEffect, useState } from 'react';
import { onEvent, quietly, request } from '../backend/backend';
import type { Forum, ForumUser } from '../backend/forum';

// Returns the forum and the user's account there, or null until both are loaded. If the user is not logged
// in, `user` is null.
export function useForum(): { forum: Forum; user: ForumUser | null } | null {
  const [forum, setForum] = useState<Forum>();
  const [user, setUser] = useState<ForumUser | null>();
  useEffect(() => {
    quietly(request('forum:get-service').then(setForum));
    quietly(request('forum:get-identity').then(setUser));
    return onEvent('forum:on-identity-changed', setUser);
  }, []);
  return forum && user !== undefined ? { forum, user } : null;
}
