import type { Parts } from '../feature';
import { MusicBotPanel } from './MusicBotPanel';

export default { bot: MusicBotPanel } satisfies Parts;
