import './files.css';
import { ListPlus, Upload } from 'lucide-react';
import { type DragEvent, type KeyboardEvent, useEffect, useMemo, useState } from 'react';
import { followDrops } from '../../actions/files/droppedPaths';
import { FileBrowser } from '../../actions/files/fileBrowser';
import { inFolder, isPlayable } from '../../actions/files/listing';
import type { FileEntry } from '../../backend/files';
import { DataTable } from '../../components/DataTable';
import { fits, labelOf } from '../../components/tableActions';
import { useOnServer, useServer } from '../../components/ServerWindow';
import { sorted } from '../../components/tableRows';
import { useClose } from '../../components/useClose';
import { useFresh } from '../../components/useOnFocus';
import { WindowFrame } from '../../components/WindowFrame';
import { run } from '../../stores/dialogs';
import { useStore } from '../../stores/store';
import { followTransfers } from '../../stores/transfers';
import { announceEnd } from './ends';
import { t } from '../../texts';
import { addSongs } from '../bots/bots';
import { useBot } from '../bots/useBot';
import type { WindowProps } from '../feature';
import { byName, fileActions, fileColumns, filesAmong, hasFiles, isFolder } from './fileTable';
import { FolderPath } from './FolderPath';
import { TransferList } from './TransferList';

// The files of one channel.
export default function ChannelFilesWindow({ params }: WindowProps) {
  const channelName = params.get('channelName') ?? '';
  const channelId = params.get('channelId') ?? '';
  const on = useOnServer(params);
  const [browser] = useState(
    () => new FileBrowser(params.get('connectionId') ?? '', channelId, channelName, on),
  );
  const { folder, entries, failure, isReading } = useStore(browser.state);
  const isForBot = params.has('pickAudioForBotId');
  const server = useServer(params);
  const bot = useBot(server, params.get('pickAudioForBotId'));
  const [isAdding, setAdding] = useState(false);
  const [chosen, setChosen] = useState<FileEntry[]>([]);
  const [isTarget, setTarget] = useState(false);
  const close = useClose();
  useEffect(() => followTransfers(announceEnd), []);
  useEffect(followDrops, []);
  useEffect(browser.follow, []);
  useEffect(() => void browser.read(), []);
  useFresh(browser.refresh);

  const columns = useMemo(fileColumns, []);
  // The files are first sorted by name. Files with the same size or date then stay in this order when the
  // user sorts by that column.
  const rows = useMemo(
    () => sorted(isForBot ? entries.filter(isPlayable) : entries, columns, byName),
    [entries, columns],
  );

  // Adds the selected songs to the bot's playlist and closes the window.
  function pickSongs(songs: FileEntry[]): void {
    if (isAdding || !server || !bot) return;
    setAdding(true);
    const adding = addSongs(server, bot, { channelId, path: folder }, songs).finally(() => setAdding(false));
    run(adding.then(close));
  }
  function onKeyDown(event: KeyboardEvent): void {
    if ((event.target as Element).closest('input, .modal-overlay')) return;
    if (event.key === 'F5') run(browser.read());
    else if (event.key === 'Backspace' || (event.key === 'ArrowUp' && event.altKey)) run(browser.goUp());
    else return;
    event.preventDefault();
  }
  const onDrop = (event: DragEvent) => {
    event.preventDefault();
    setTarget(false);
    run(browser.uploadDropped([...event.dataTransfer.files]));
  };

  const actions = fileActions(browser, folder, isForBot ? pickSongs : undefined);

  function onDragOver(event: DragEvent): void {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault(); // otherwise the browser handles the dropped file itself
    // If the user dropped a file on a folder in the list, it would be uploaded beside that folder, not into
    // it. So folders accept no files, and the pointer shows that.
    const isOnFolder = (event.target as Element).closest('[role=row]')?.querySelector('.directory');
    setTarget(!isOnFolder);
    if (isOnFolder) event.dataTransfer.dropEffect = 'none';
  }

  return (
    <WindowFrame
      title={t(isForBot ? 'channelFiles.pickTitle' : 'channelFiles.windowTitle', { channel: channelName })}
      className="channel-files"
    >
      <div
        tabIndex={-1}
        className={isTarget ? 'file-browser-body drop-target' : 'file-browser-body'}
        onKeyDown={onKeyDown}
        onDragEnter={onDragOver} // a fast drop may come before the first `dragover` event
        onDragOver={onDragOver}
        onDragLeave={({ currentTarget, relatedTarget }) =>
          currentTarget.contains(relatedTarget as Node | null) || setTarget(false)
        }
        onDrop={onDrop}
      >
        <div className="file-browser-tools">
          <FolderPath root={channelName} folder={folder} open={(path) => run(browser.open(path))} />
          {actions.map(
            (action) =>
              action.Icon && (
                <button
                  key={action.label}
                  className="icon-btn"
                  disabled={!fits(action, chosen)}
                  aria-label={labelOf(action)}
                  title={labelOf(action)}
                  onClick={() => action.run(chosen)}
                >
                  <action.Icon size={16} />
                </button>
              ),
          )}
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
              disabled={!hasFiles(chosen) || isAdding}
              onClick={() => pickSongs(filesAmong(chosen))}
            >
              <ListPlus size={15} />
              {t('files.pickSongs')}
            </button>
          )}
        </div>
        <DataTable
          label={t('channelFiles.windowTitle', { channel: channelName })}
          rows={isReading && entries.length === 0 ? null : rows}
          failure={failure}
          reload={() => run(browser.read())}
          idOf={({ name }) => inFolder(folder, name)}
          columns={columns}
          sorting={byName}
          staysOnTop={isFolder}
          isBare
          onSelect={setChosen}
          empty={t(isForBot ? 'files.noSongs' : 'files.empty')}
          actions={actions}
        />
        <TransferList />
      </div>
    </WindowFrame>
  );
}
