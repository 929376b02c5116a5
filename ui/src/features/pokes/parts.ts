import type { Parts } from '../feature';
import { PokeButton } from './PokeButton';

export default { personButton: PokeButton } satisfies Parts;
