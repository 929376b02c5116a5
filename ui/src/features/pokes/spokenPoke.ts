import { parseMarkup, plainText } from '../../components/markup/markup';
import { t } from '../../texts';
import type { Poke } from './channels';

// What screen readers say of a poke.
export function spokenPoke({ invokerName: name, message }: Poke): string {
  const words = plainText(parseMarkup(message)).trim();
  return words ? t('log.pokeReceived', { name, message: words }) : t('log.pokeReceivedEmpty', { name });
}
