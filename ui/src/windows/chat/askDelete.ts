import { withPassword } from '../../actions/files/channelPassword';
import { errorKind, errorText, request } from '../../backend/backend';
import type { ChatMessage } from '../../backend/chat';
import { trackWaiting } from '../../stores/asked';
import { openDialog, showFailure } from '../../stores/dialogs';
import { onServer, type Server } from '../../stores/servers';
import { t } from '../../texts';
import type { StoredPicture } from './pictures/channels';
import { takePictures } from './pictures/pictureMarks';
import { spokenMessage } from './spoken';

export function askDeleteMessage(server: Server, message: ChatMessage): void {
  const { id, channelId, timestamp } = message;
  openDialog({
    title: t('deleteMessage.title'),
    text: `${spokenMessage(message).slice(0, 300)}\n${t('deleteMessage.text')}`,
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('deleteMessage.confirm'),
        kind: 'danger',
        run: async () => {
          await request('chat:delete-channel-message', { ...onServer(server), channelId, timestamp });
          server.chat.remove(channelId, id);
          for (const picture of unusedPictures(server, message))
            void deletePicture(server, channelId, picture);
        },
      },
    ],
  });
}

// The pictures of a deleted message that lie among the files of its channel. Pictures that other messages show
// are left out: anybody can write a message that names the picture of somebody else.
function unusedPictures(server: Server, { channelId, text }: ChatMessage): StoredPicture[] {
  const lines = server.chat.state.get().conversations[channelId]?.lines ?? [];
  const used = lines.flatMap((line) =>
    line.kind === 'message' ? takePictures(line.message.text).pictures.map(({ name }) => name) : [],
  );
  return takePictures(text).pictures.filter(
    ({ cid, name }) => `ch-${cid}` === channelId && !used.includes(name),
  );
}

// Asks for the channel's password if the server wants it. The user may have entered it elsewhere.
async function deletePicture(
  server: Server,
  channelId: string,
  { path, name }: StoredPicture,
): Promise<void> {
  const channel = { connectionId: server.id, channelId, name: server.tree.get(channelId)?.name ?? '' };
  const remove = async (password: string) => {
    const file = { channelId, path, name, password };
    await request('connection:delete-channel-file', { ...onServer(server), ...file });
    return true;
  };
  try {
    const isGone = await withPassword(channel, remove, trackWaiting());
    if (!isGone) throw new Error(t('refusal.channelPassword'));
  } catch (error) {
    if (errorKind(error) !== 'file-missing')
      showFailure(t('deleteMessage.pictureStays', { reason: errorText(error) }));
  }
}
