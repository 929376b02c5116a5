import type { Parts } from '../feature';
import { ShareButton, Sharing } from './Sharing';
import { Stage } from './Stage';

export default { aboveChat: Stage, voiceButton: ShareButton, voiceNote: Sharing } satisfies Parts;
