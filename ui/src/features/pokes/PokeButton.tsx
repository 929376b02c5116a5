import { Zap } from 'lucide-react';
import { t } from '../../texts';
import type { Places } from '../feature';
import { askPoke } from './askPoke';

export function PokeButton({ server, client }: Places['personButton']) {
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
