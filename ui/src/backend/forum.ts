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
  badges: Badge[]; // those that other users see, the permanent ones first
  email?: string;
  avatarUrl?: string;
}

export interface Badges {
  badges: Badge[]; // those that other users see, the permanent ones first
  owned: Badge[];
  permanentBadges: Badge[]; // the user cannot hide these
  equipMax: number; // how many other badges the user can choose to show
  redeemed?: Badge; // the badge that the user has just got for a code
}

export interface Forum {
  address: string; // '' = no forum is set up
  canProve: boolean; // the user can prove their forum account to servers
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
