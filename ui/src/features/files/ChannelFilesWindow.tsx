import './files.css';
import { Download, File, Folder, FolderPlus, ListPlus, Pencil, Trash2, Upload } from 'lucide-react';
import { type DragEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react';
import {
  Cell,
  Column,
  Row,
  type Selection,
  Table,
  TableBody,
  TableHeader,
  TableLayout,
  Virtualizer,
} from 'react-aria-components';
import { tellWindow } from '../../backend/backend';
import { Failure } from '../../components/Failure';
import { useOnFocus } from '../../components/useOnFocus';
import { WindowFrame } from '../../components/WindowFrame';
import { run } from '../../stores/dialogs';
import { useStore } from '../../stores/store';
import { formatDate, plainName, t } from '../../texts';
import { useServer } from '../../components/ServerWindow';
import { addSongs } from '../bots/bots';
import { useBot } from '../bots/useBot';
import type { WindowProps } from '../feature';
import { bytes } from '../../components/words';
import type { FileEntry } from '../../backend/files';
import { followDrops } from '../../actions/files/droppedPaths';
import { FileBrowser } from '../../actions/files/fileBrowser';
import {
  type Column as ColumnName,
  inFolder,
  isPlayable,
  type Order,
  sorted,
} from '../../actions/files/listing';
import { TransferList } from './TransferList';
import { followTransfers } from '../../stores/transfers';

// The files of one channel.
export default function ChannelFilesWindow({ params }: WindowProps) {
  const channelName = params.get('channelName') ?? '';
  const channelId = params.get('channelId') ?? '';
  const [browser] = useState(() => new FileBrowser(params.get('connectionId') ?? '', channelId, channelName));
  const { folder, entries, failure, isReading } = useStore(browser.state);
  const isForBot = params.has('pickAudioForBotId');
  const server = useServer(params);
  const bot = useBot(server, params.get('pickAudioForBotId'));
  const [isAdding, setAdding] = useState(false);
  const [order, setOrder] = useState<Order>({ column: 'name', isDescending: false });
  const [selected, setSelected] = useState<Set<string>>(new Set());
  const [isTarget, setTarget] = useState(false);
  useEffect(followTransfers, []);
  useEffect(followDrops, []);
  useEffect(browser.follow, []);
  useOnFocus(() => void browser.read());
  useEffect(() => setSelected(new Set()), [folder]);
  // Keys and what is pasted reach the window from its opening on, and when the row that had the focus is gone.
  const body = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (document.activeElement === document.body) body.current!.focus();
  }, [entries]);

  const rows = sorted(isForBot ? entries.filter(isPlayable) : entries, order);
  const chosen = rows.filter(({ name }) => selected.has(name));
  const files = chosen.filter(({ type }) => type === 'file');
  const [only] = chosen.length === 1 ? chosen : [];

  const select = (keys: Selection) =>
    setSelected(new Set(keys === 'all' ? rows.map(({ name }) => name) : [...keys].map(String)));
  function open(name: string): void {
    const entry = rows.find((each) => each.name === name);
    if (entry?.type === 'directory') run(browser.open(inFolder(folder, name)));
    else if (entry && isForBot) pickSongs([entry]);
    else if (entry) run(browser.download([entry]));
  }
  // The window has done its work then.
  function pickSongs(songs: FileEntry[]): void {
    if (isAdding || !server || !bot) return;
    setAdding(true);
    const adding = addSongs(server, bot, { channelId, path: folder }, songs).finally(() => setAdding(false));
    run(adding.then(() => tellWindow('plugin:window|close')));
  }
  function onKeyDown(event: KeyboardEvent): void {
    if ((event.target as Element).closest('input, .modal-overlay')) return;
    if (event.key === 'Delete' && chosen.length > 0) browser.askDelete(chosen);
    else if (event.key === 'F2' && only) browser.askRename(only);
    else if (event.key === 'F5') run(browser.read());
    else if (event.key === 'Backspace' || (event.key === 'ArrowUp' && event.altKey)) run(browser.goUp());
    else return;
    event.preventDefault();
  }
  const onDrop = (event: DragEvent) => {
    event.preventDefault();
    setTarget(false);
    run(browser.uploadDropped([...event.dataTransfer.files]));
  };

  const steps = folder.split('/').filter(Boolean);
  const tools = [
    { Icon: FolderPlus, label: t('files.newFolder'), isOff: false, act: () => browser.askFolder() },
    {
      Icon: Download,
      label: t('files.download'),
      isOff: files.length === 0,
      act: () => run(browser.download(files)),
    },
    { Icon: Pencil, label: t('files.rename'), isOff: !only, act: () => only && browser.askRename(only) },
    {
      Icon: Trash2,
      label: t('common.delete'),
      isOff: chosen.length === 0,
      act: () => browser.askDelete(chosen),
    },
  ];

  return (
    <WindowFrame
      title={t(isForBot ? 'channelFiles.pickTitle' : 'channelFiles.windowTitle', { channel: channelName })}
      className="channel-files"
    >
      <div
        ref={body}
        tabIndex={-1}
        className={isTarget ? 'file-browser-body drop-target' : 'file-browser-body'}
        onKeyDown={onKeyDown}
        onPaste={({ clipboardData }) => run(browser.uploadBytes([...clipboardData.files]))}
        onDragOver={(event) => {
          if (!event.dataTransfer.types.includes('Files')) return;
          event.preventDefault();
          setTarget(true);
        }}
        onDragLeave={({ currentTarget, relatedTarget }) =>
          currentTarget.contains(relatedTarget as Node | null) || setTarget(false)
        }
        onDrop={onDrop}
      >
        <div className="file-browser-tools">
          <nav className="file-browser-path" aria-label={t('files.where')}>
            {['', ...steps].map((step, i) => {
              const path = `/${steps.slice(0, i).join('/')}`;
              return (
                <span key={path}>
                  {i > 0 && <span aria-hidden>/</span>}
                  <button
                    className="link-btn"
                    disabled={path === folder}
                    aria-current={path === folder ? 'page' : undefined}
                    onClick={() => run(browser.open(path))}
                  >
                    <bdi>{step || channelName}</bdi>
                  </button>
                </span>
              );
            })}
          </nav>
          {tools.map(({ Icon, label, isOff, act }) => (
            <button
              key={label}
              className="icon-btn"
              disabled={isOff}
              aria-label={label}
              title={label}
              onClick={act}
            >
              <Icon size={16} />
            </button>
          ))}
          <button
            className={isForBot ? 'kq-btn' : 'kq-btn kq-btn-primary'}
            onClick={() => run(browser.pickUploads())}
          >
            <Upload size={15} />
            {t('files.upload')}
          </button>
          {isForBot && (
            <button
              className="kq-btn kq-btn-primary"
              disabled={files.length === 0 || isAdding}
              onClick={() => pickSongs(files)}
            >
              <ListPlus size={15} />
              {t('files.pickSongs')}
            </button>
          )}
        </div>
        <Failure text={failure} />
        <div className="file-browser-list">
          <Virtualizer layout={TableLayout} layoutOptions={{ rowHeight: 32, headingHeight: 30 }}>
            <Table
              aria-label={t('channelFiles.windowTitle', { channel: channelName })}
              selectionMode="multiple"
              selectionBehavior="replace"
              selectedKeys={selected}
              onSelectionChange={select}
              onRowAction={(key) => open(String(key))}
              sortDescriptor={{
                column: order.column,
                direction: order.isDescending ? 'descending' : 'ascending',
              }}
              onSortChange={({ column, direction }) =>
                setOrder({ column: column as ColumnName, isDescending: direction === 'descending' })
              }
            >
              <TableHeader>
                <Column id="name" isRowHeader allowsSorting width="3fr">
                  {t('files.name')}
                </Column>
                <Column id="size" allowsSorting width={110}>
                  {t('files.size')}
                </Column>
                <Column id="datetime" allowsSorting width={150}>
                  {t('files.changed')}
                </Column>
              </TableHeader>
              <TableBody
                items={rows}
                renderEmptyState={() => (
                  <p className="hint">
                    {isReading
                      ? t('form.loading')
                      : failure
                        ? ''
                        : t(isForBot ? 'files.noSongs' : 'files.empty')}
                  </p>
                )}
              >
                {(entry) => <FileRow id={entry.name} entry={entry} />}
              </TableBody>
            </Table>
          </Virtualizer>
        </div>
        <TransferList />
      </div>
    </WindowFrame>
  );
}

// The table tells the rows apart by the `id` that it reads here: without one a changed list breaks the window.
function FileRow({ id, entry: { name, type, size, datetime } }: { id: string; entry: FileEntry }) {
  const Icon = type === 'directory' ? Folder : File;
  return (
    <Row id={id} textValue={name} className={`file-browser-row ${type}`}>
      <Cell>
        <Icon size={16} className={type} aria-hidden />
        <span title={plainName(name)} dir="auto">
          {plainName(name)}
        </span>
      </Cell>
      <Cell>{type === 'file' && bytes(size)}</Cell>
      <Cell>{datetime !== undefined && formatDate(datetime * 1000, 'dayAndTime')}</Cell>
    </Row>
  );
}
