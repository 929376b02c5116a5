import type { Parts, Places } from '../feature';
import { ShareButton, Sharing } from './Sharing';
import { Stage } from './Stage';
import { TogetherPart } from './WatchTogether';

const AboveChat = (place: Places['aboveChat']) => (
  <>
    <Stage {...place} />
    <TogetherPart {...place} />
  </>
);

export default { aboveChat: AboveChat, voiceButton: ShareButton, voiceNote: Sharing } satisfies Parts;
