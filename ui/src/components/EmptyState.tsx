import type { Inbox } from 'lucide-react';
import type { ReactNode } from 'react';

interface EmptyStateProps {
  Icon: typeof Inbox;
  children: ReactNode; // a sentence, and a button if the user can do something about it
}

// What a list or a conversation shows as long as there is nothing in it.
export const EmptyState = ({ Icon, children }: EmptyStateProps) => (
  <div className="empty-state">
    <Icon size={28} strokeWidth={1.5} aria-hidden />
    {children}
  </div>
);
