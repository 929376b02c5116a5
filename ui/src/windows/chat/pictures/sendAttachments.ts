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
  sending: (File | string)[]; // those of `files` that are on their way, and the texts that follow them
  failure: string;
  unsaid: string; // the texts that were not sent because a picture has failed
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

// Sends each new picture in its own message, and then the text. They follow the pictures that are still on their way.
// If a picture cannot be sent, it is kept, with all later pictures and texts, so that the user can try again.
export async function sendAttachments(server: Server, conversation: string, text: string): Promise<void> {
  const isAwaited = trackWaiting();
  const attachments = attachmentsOf(server, conversation);
  const channel = { connectionId: server.id, channelId: conversation };
  const name = server.tree.get(conversation)?.name ?? '';
  let failure = '';
  const { files, sending } = attachments.get();
  const added = files.filter((file) => !sending.includes(file));
  attachments.change({ sending: [...sending, ...added, ...(text.trim() ? [text] : [])], failure });
  if (sending.length > 0) return; // the call that sends the earlier pictures also sends these
  try {
    for (let i = 0; ; i++) {
      const [next] = attachments.get().sending;
      if (!next) break;
      let message: string;
      if (typeof next === 'string') message = next;
      else {
        if (i * requestsForOne >= mostAtOnce) await pause();
        const data = new Uint8Array(await next.arrayBuffer());
        const stored = await withPassword(
          { ...channel, name },
          async (password) =>
            request('chat:upload-image', { ...channel, ...onServer(server), password, data }),
          isAwaited,
        );
        if (!stored) break;
        message = pictureTag(stored);
      }
      const now = attachments.get();
      attachments.change({ files: now.files.filter((each) => each !== next), sending: now.sending.slice(1) });
      void sendMessage(server, conversation, message);
    }
  } catch (error) {
    failure = errorText(error);
  }
  const left = attachments.get();
  const unsaid = left.sending.filter((each) => typeof each === 'string').join('\n');
  const haveGone = !left.files.some((file) => left.sending.includes(file));
  attachments.change({ sending: [], failure, unsaid: haveGone ? '' : unsaid });
  if (failure) tellUnsent(server, conversation, failure);
  if (haveGone && unsaid) void sendMessage(server, conversation, unsaid);
}
