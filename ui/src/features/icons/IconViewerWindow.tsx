import './iconViewer.css';
import { ImageOff, Trash2, Upload } from 'lucide-react';
import { type DragEvent, useEffect, useRef, useState } from 'react';
import { GridLayout, ListBox, ListBoxItem, Size, Virtualizer } from 'react-aria-components';
import { errorText, onEvent, request, tellWindow } from '../../backend/backend';
import { Failure } from '../../components/Failure';
import { useOnFocus } from '../../components/useOnFocus';
import { useWork } from '../../components/useWork';
import { WindowFrame } from '../../components/WindowFrame';
import { openDialog } from '../../stores/dialogs';
import { t } from '../../texts';
import type { WindowProps } from '../feature';
import { formatBytes } from '../../components/words';
import type { ListedIcon } from '../../backend/icons';
import { pickPicture, picturesIn } from '../../actions/pictureFiles';
import { builtInIcons, ServerIcon } from '../../components/pictures/ServerIcon';

interface Listing {
  icons: ListedIcon[];
  serverUniqueId: string;
  failure: string;
}

const unread: Listing = { icons: [], serverUniqueId: '', failure: '' };
const tile = new Size(56, 56);

// The icons of one server. The user can view them and upload new ones. If another window has asked for an
// icon, the user can also choose one.
export default function IconViewerWindow({ params }: WindowProps) {
  const isChoice = params.get('select') === '1';
  const [listing, setListing] = useState<Listing | null>(null);
  const [chosen, setChosen] = useState<number | null>(isChoice ? Number(params.get('iconId') ?? 0) : null);
  const { busy, error, work } = useWork();

  const read = () =>
    void request('icons:list', {}).then(
      (found) => setListing({ ...found, icons: found.icons.sort((a, b) => a.id - b.id), failure: '' }),
      (failure: unknown) => setListing((known) => ({ ...unread, ...known, failure: errorText(failure) })),
    );
  useOnFocus(read);
  useEffect(() => onEvent('icons:on-changed', read), []);
  useEffect(() => onEvent('connection:on-state-changed', read), []); // the line may be lost, or back

  const { icons, serverUniqueId, failure } = listing ?? unread;
  const own = icons.find(({ id }) => id === chosen);

  const take = useRef<HTMLButtonElement>(null);
  const upload = (source: { path: string } | { data: Uint8Array }) =>
    work(async () => {
      const { iconId } = await request('icons:upload', source);
      setChosen(iconId);
      // Moves the focus to the button that confirms the choice. Otherwise Enter could choose the old icon and
      // not the uploaded one. The timeout is needed because the button is still disabled, and a disabled
      // button cannot get the focus.
      setTimeout(() => take.current?.focus());
    });
  async function pickFile(): Promise<void> {
    const path = await pickPicture(t('icons.upload'));
    if (path) await upload({ path });
  }
  async function takeFrom(data: DataTransfer): Promise<void> {
    const [file] = picturesIn(data);
    if (file) await upload({ data: new Uint8Array(await file.arrayBuffer()) });
  }
  function pick(iconId = chosen): void {
    if (iconId === null) return;
    void work(() => request('icons:pick', { iconId, source: params.get('source') ?? undefined }));
  }
  function askDelete(): void {
    if (!own) return;
    openDialog({
      title: t('icons.deleteTitle'),
      text: t('icons.deleteText'),
      buttons: [
        { label: t('common.cancel') },
        {
          label: t('common.delete'),
          kind: 'danger',
          run: async () => {
            await request('icons:delete', { iconId: own.id });
            setChosen(isChoice ? 0 : null);
          },
        },
      ],
    });
  }

  const tiles = [...(isChoice ? [0] : []), ...builtInIcons, ...icons.map(({ id }) => id)].map((id) => ({
    id,
  }));
  const nameOf = (id: number) =>
    id === 0 ? t('icons.none') : t(builtInIcons.includes(id) ? 'icons.builtIn' : 'icons.own', { id });

  return (
    <WindowFrame title={t(isChoice ? 'iconViewer.selectTitle' : 'iconViewer.title')} className="icon-viewer">
      <div
        className="icon-viewer-body"
        onDragEnter={(event: DragEvent) => event.preventDefault()}
        onDragOver={(event: DragEvent) => event.preventDefault()}
        onDrop={(event: DragEvent) => {
          event.preventDefault();
          void takeFrom(event.dataTransfer);
        }}
      >
        <div className="icon-tiles">
          <Virtualizer
            layout={GridLayout}
            layoutOptions={{ minItemSize: tile, maxItemSize: tile, minSpace: new Size(6, 6) }}
          >
            <ListBox
              aria-label={t('iconViewer.title')}
              layout="grid"
              items={tiles}
              selectionMode="single"
              selectionBehavior="replace"
              selectedKeys={chosen === null ? [] : [chosen]}
              autoFocus
              onSelectionChange={(keys) => keys !== 'all' && setChosen(([...keys][0] as number) ?? chosen)}
              onAction={(id) => isChoice && pick(id as number)}
            >
              {({ id }) => (
                <ListBoxItem id={id} textValue={nameOf(id)} className="icon-tile" aria-label={nameOf(id)}>
                  {id === 0 ? (
                    <ImageOff size={24} aria-hidden />
                  ) : (
                    <ServerIcon iconId={id} connectionId="" serverUniqueId={serverUniqueId} size={32} />
                  )}
                </ListBoxItem>
              )}
            </ListBox>
          </Virtualizer>
        </div>
        <Failure text={error || failure} />
        <div className="icon-viewer-foot">
          <span className="hint">
            {own ? `${nameOf(own.id)} · ${formatBytes(own.size)}` : t('icons.hint')}
          </span>
          <button
            className="icon-btn"
            disabled={!own || busy}
            aria-label={t('icons.delete')}
            title={t('icons.delete')}
            onClick={askDelete}
          >
            <Trash2 size={16} />
          </button>
          <button className="kq-btn" disabled={busy || Boolean(failure)} onClick={() => void pickFile()}>
            <Upload size={15} />
            {t('icons.upload')}
          </button>
          {isChoice && (
            <>
              <button className="kq-btn" onClick={() => tellWindow('plugin:window|close')}>
                {t('common.cancel')}
              </button>
              <button
                ref={take}
                className="kq-btn kq-btn-primary"
                disabled={busy || chosen === null}
                onClick={() => pick()}
              >
                {t('icons.take')}
              </button>
            </>
          )}
        </div>
      </div>
    </WindowFrame>
  );
}
