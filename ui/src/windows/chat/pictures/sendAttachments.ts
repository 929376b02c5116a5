import { sendMessage, tellLosses, tellUnsent } from '../../../actions/messages';
import { mostAtOnce, pause } from '../../../actions/oneByOne';
import { errorText, request } from '../../../backend/backend';
import { trackWaiting } from '../../../stores/asked';
import { onServer, type Server } from '../../../stores/servers';
import { Store } from '../../../stores/store';
import { withPassword } from '../../../actions/files/channelPassword';
import './channels';
import { pictureTag } from './pictureMarks';

export interface Attachments {
  files: File[];
  sending: File[]; // those of `files` that are on their way
  failure: string;
  unsaid: string; // text of the message, if it was not sent because a picture has failed
}

const kept = new WeakMap<Server, Map<string, Store<Attachments>>>();

// The pictures for the next message. If the user looks at another conversation, the pictures are kept, and
// those that are being sent are still sent.
export function attachmentsOf(server: Server, conversation: string): Store<Attachments> {
  const mine = kept.get(server) ?? new Map<string, Store<Attachments>>();
  kept.set(server, mine);
  const found = mine.get(conversation);
  if (found) return found;
  const attachments = new Store<Attachments>({ files: [], sending: [], failure: '', unsaid: '' });
  mine.set(conversation, attachments);
  attachments.subscribe(() => {
    server.chat.pictures.set(conversation, attachments.get().files.length);
    tellLosses(server);
  });
  // If the channel was deleted, its unsent pictures are removed.
  server.tree.shape.subscribe(() => {
    if (attachments.get().files.length > 0 && server.isGone(conversation)) attachments.change({ files: [] });
  });
  return attachments;
}

const requestsForOne = 3; // for the folder, the file and the message

// Sends each picture in its own message, and then the text. If a picture cannot be sent, the unsent pictures
// and the text are kept, so that the user can try again.
export async function sendAttachments(server: Server, conversation: string, text: string): Promise<void> {
  const isAwaited = trackWaiting();
  const attachments = attachmentsOf(server, conversation);
  const channel = { connectionId: server.id, channelId: conversation };
  const name = server.tree.get(conversation)?.name ?? '';
  let failure = '';
  const { files } = attachments.get(); // pictures that the user adds from now on are not sent this time
  attachments.change({ sending: files, failure });
  try {
    for (const [i, file] of files.entries()) {
      if (i * requestsForOne >= mostAtOnce) await pause();
      const data = new Uint8Array(await file.arrayBuffer());
      const stored = await withPassword(
        { ...channel, name },
        async (password) => request('chat:upload-image', { ...channel, ...onServer(server), password, data }),
        isAwaited,
      );
      if (!stored) break;
      attachments.change({ files: attachments.get().files.filter((each) => each !== file) });
      void sendMessage(server, conversation, pictureTag(stored));
    }
  } catch (error) {
    failure = errorText(error);
  }
  const haveGone = !files.some((file) => attachments.get().files.includes(file));
  attachments.change({ sending: [], failure, unsaid: haveGone ? '' : text });
  if (failure) tellUnsent(server, conversation, failure);
  if (haveGone && text.trim()) void sendMessage(server, conversation, text);
}
