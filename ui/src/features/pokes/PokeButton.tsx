import { Zap } from 'lucide-react';
import { t } from '../../texts';
import type { Slots } from '../feature';
import { askPoke } from './askPoke';

export function PokeButton({ server, client }: Slots['personButton']) {
  return (
    <button
      className="kq-btn"
      aria-label={t('context.poke')}
      title={t('context.poke')}
      onClick={() => askPoke(server, client)}
    >
      <Zap size={14} />
    </button>
  );
}
