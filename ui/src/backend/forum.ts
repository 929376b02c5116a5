export interface Badge {
  id: number;
  name: string;
  imageUrl: string;
  description?: string;
}

// The user's account at the maker's forum.
export interface ForumUser {
  username: string;
  userId: number;
  isStaff: boolean;
  isPremium: boolean;
  badges: Badge[]; // that others see, the permanent ones first
  email?: string;
  avatarUrl?: string;
}

export interface Badges {
  badges: Badge[]; // as above
  owned: Badge[];
  permanentBadges: Badge[]; // cannot be put away
  equipMax: number; // so many can be chosen beside those
  redeemed?: Badge; // that a code has just brought
}

export interface Forum {
  address: string; // '' = none is set up
  canProve: boolean; // servers would believe who the user is there
}

declare module './channels' {
  interface Requests {
    'forum:get-service': [null, Forum];
    'forum:get-identity': [null, ForumUser | null];
    'forum:login': [{ username: string; password: string }, object];
    'forum:logout': [null, null];
    'forum:get-badges-state': [null, Badges | null];
    'forum:sync-badges': [null, Badges];
    'forum:equip-badges': [{ badgeIds: number[] }, Badges]; // in the order in which they are shown
    'forum:redeem-badge': [{ code: string }, Badges];
  }
  interface Events {
    'forum:on-identity-changed': ForumUser | null;
  }
}
