import type { ChatMessage } from '../../backend/chat';
import { parseLogLine, parseMarkup, plainText } from '../../components/markup/markup';
import type { Line } from '../../stores/chat';
import { t } from '../../texts';
import { takePictures } from './pictures/pictureMarks';

// What screen readers say for a message or another line of the chat.
export const spokenMessage = ({ author, text }: Pick<ChatMessage, 'author' | 'text'>): string =>
  `${author}: ${plainText(parseMarkup(takePictures(text).text || t('picture.label')))}`;

export const spoken = (line: Line): string =>
  line.kind === 'message' ? spokenMessage(line.message) : plainText(parseLogLine(line.entry.text));
