import './chatPictures.css';
import { ImagePlus, X } from 'lucide-react';
import { type RefObject, useEffect, useRef, useState } from 'react';
import { sendMessage } from '../../actions/messages';
import { errorText, request } from '../../backend/backend';
import { Failure } from '../../components/Failure';
import { run } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import { t } from '../../texts';
import { withPassword } from '../files/channelPassword';
import { followDrops } from '../files/droppedPaths';
import { dropInto } from '../files/fileBrowser';
import { isPicture, picturesIn } from '../icons/pictureFiles';
import './channels';
import { markOf } from './pictureMarks';

const kept = new WeakMap<Server, Map<string, File[]>>();

// The pictures that go with the next message. Only channels have a place for them. They stay while the user looks at
// another conversation.
export function useAttachments(server: Server, conversation: string) {
  const canHave = conversation.startsWith('ch-');
  const mine = kept.get(server) ?? new Map<string, File[]>();
  kept.set(server, mine);
  const [files, setFiles] = useState(mine.get(conversation) ?? []);
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState('');
  const change = (next: File[]) => {
    mine.set(conversation, next);
    setFiles(next);
  };
  const now = () => mine.get(conversation) ?? [];

  return {
    canHave,
    files,
    isBusy,
    failure,
    // Tells whether there was any.
    take(data: DataTransfer): boolean {
      const found = canHave ? picturesIn(data) : [];
      if (found.length > 0) change([...now(), ...found]);
      return found.length > 0;
    },
    add: (found: File[]) => change([...now(), ...found]),
    remove: (file: File) => change(now().filter((each) => each !== file)),
    // One message for each. What fails stays; tells whether all have gone.
    async send(): Promise<boolean> {
      setBusy(true);
      setFailure('');
      try {
        for (const file of now()) {
          const data = new Uint8Array(await file.arrayBuffer());
          const of = { connectionId: server.id, channelId: conversation };
          const name = server.tree.get(conversation)?.name ?? '';
          const stored = await withPassword({ ...of, name }, (password) =>
            request('chat:upload-image', { ...of, password, data }),
          );
          if (!stored) return false;
          change(now().filter((each) => each !== file));
          void sendMessage(server, conversation, markOf(stored));
        }
        return true;
      } catch (error) {
        setFailure(errorText(error));
        return false;
      } finally {
        setBusy(false);
      }
    },
  };
}

// Pictures that are dropped on the conversation go with the next message, other files into the channel.
export function useDrops(
  server: Server,
  conversation: string,
  attached: Attached,
  place: RefObject<HTMLElement | null>,
) {
  const now = useRef(attached);
  now.current = attached;
  useEffect(() => {
    const area = place.current?.closest<HTMLElement>('.chat-area');
    if (!area || !attached.canHave) return;
    const mark = (isTarget: boolean) => area.classList.toggle('drop-target', isTarget);
    const over = (event: DragEvent) => {
      if (!event.dataTransfer!.types.includes('Files')) return;
      event.preventDefault();
      mark(true);
    };
    const leave = ({ relatedTarget }: DragEvent) =>
      area.contains(relatedTarget as Node | null) || mark(false);
    const drop = (event: DragEvent) => {
      mark(false);
      const files = [...event.dataTransfer!.files];
      if (files.length === 0) return;
      event.preventDefault();
      const pictures = files.filter(isPicture);
      const others = files.filter((file) => !isPicture(file));
      if (pictures.length > 0) {
        now.current.add(pictures);
        place.current?.focus();
      }
      if (others.length > 0) run(dropInto(server, conversation, others));
    };
    const stop = followDrops();
    area.addEventListener('dragover', over);
    area.addEventListener('dragleave', leave);
    area.addEventListener('drop', drop);
    return () => {
      stop();
      mark(false);
      area.removeEventListener('dragover', over);
      area.removeEventListener('dragleave', leave);
      area.removeEventListener('drop', drop);
    };
  }, [server, conversation]);
}

type Attached = ReturnType<typeof useAttachments>;

// What will be sent, above the field for the message.
export function AttachmentPreviews({ attached }: { attached: Attached }) {
  const { files, isBusy, failure, remove } = attached;
  return (
    <>
      <Failure text={failure} />
      {files.length > 0 && (
        <ul className="attachments" aria-label={t('picture.attached')}>
          {files.map((file, i) => (
            <li key={i} className={isBusy ? 'busy' : ''}>
              <Preview file={file} />
              <button
                className="icon-btn"
                disabled={isBusy}
                aria-label={t('picture.remove')}
                title={t('picture.remove')}
                onClick={() => remove(file)}
              >
                <X size={13} />
              </button>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

function Preview({ file }: { file: File }) {
  const [url, setUrl] = useState('');
  useEffect(() => {
    const made = URL.createObjectURL(file);
    setUrl(made);
    return () => URL.revokeObjectURL(made);
  }, [file]);
  return url ? <img src={url} alt={file.name} title={file.name} /> : null;
}

export function AttachButton({ attached, disabled }: { attached: Attached; disabled: boolean }) {
  const input = useRef<HTMLInputElement>(null);
  if (!attached.canHave) return null;
  return (
    <>
      <input
        ref={input}
        type="file"
        hidden
        multiple
        accept="image/png,image/jpeg,image/gif,image/webp"
        onChange={({ target }) => {
          attached.add([...(target.files ?? [])]);
          target.value = '';
        }}
      />
      <button
        className="icon-btn"
        disabled={disabled}
        aria-label={t('picture.add')}
        title={t('picture.add')}
        onClick={() => input.current!.click()}
      >
        <ImagePlus size={17} />
      </button>
    </>
  );
}
