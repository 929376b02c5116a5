import type { Parts } from '../feature';
import { OwnNotes } from './OwnNotes';

export default { voiceNote: OwnNotes } satisfies Parts;
