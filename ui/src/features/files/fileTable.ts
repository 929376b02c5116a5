import { Download, File, Folder, FolderPlus, Pencil, Trash2 } from 'lucide-react';
import type { FileBrowser } from '../../actions/files/fileBrowser';
import { inFolder } from '../../actions/files/listing';
import type { FileEntry } from '../../backend/files';
import type { TableAction } from '../../components/tableActions';
import type { Column } from '../../components/tableRows';
import { formatBytes } from '../../components/words';
import { run } from '../../stores/dialogs';
import { formatDate, withoutControls, t } from '../../texts';

export const isFolder = ({ type }: FileEntry): boolean => type === 'directory';
export const hasFiles = (entries: FileEntry[]): boolean => !entries.every(isFolder);
export const filesAmong = (entries: FileEntry[]): FileEntry[] => entries.filter((entry) => !isFolder(entry));
export const byName = { column: 0, isDown: false };

export const fileColumns = (): Column<FileEntry>[] => [
  {
    title: t('files.name'),
    width: '3fr',
    text: ({ name }) => withoutControls(name),
    look: ({ type }) => type,
    iconOf: (entry) => (isFolder(entry) ? Folder : File),
    iconText: (entry) => (isFolder(entry) ? t('files.folder') : ''),
  },
  {
    title: t('files.size'),
    width: '110px',
    text: (entry) => (isFolder(entry) ? '' : formatBytes(entry.size)),
    order: ({ size }) => size,
  },
  {
    title: t('files.changed'),
    width: '150px',
    text: ({ datetime }) => (datetime === undefined ? '' : formatDate(datetime * 1000, 'moment')),
    order: ({ datetime = 0 }) => datetime,
  },
];

// The actions for the files of a folder. With `pickSongs` there is one more, which adds them to a bot's
// playlist.
export const fileActions = (
  browser: FileBrowser,
  folder: string,
  pickSongs?: (songs: FileEntry[]) => void,
): TableAction<FileEntry>[] => [
  {
    label: t('common.open'),
    takes: 'one',
    suits: ([entry]) => isFolder(entry!),
    isMain: true,
    run: ([entry]) => run(browser.open(inFolder(folder, entry!.name))),
  },
  ...(pickSongs
    ? [
        {
          label: t('files.pickSongs'),
          takes: 'some' as const,
          suits: hasFiles,
          isMain: true,
          run: (songs: FileEntry[]) => pickSongs(filesAmong(songs)),
        },
      ]
    : []),
  {
    label: t('files.newFolder'),
    Icon: FolderPlus,
    takes: 'nothing',
    asks: true,
    run: () => browser.askFolder(),
  },
  {
    label: t('files.download'),
    Icon: Download,
    takes: 'some',
    suits: hasFiles,
    isMain: true,
    run: (some) => run(browser.download(some)),
  },
  {
    label: t('files.rename'),
    Icon: Pencil,
    takes: 'one',
    key: 'F2',
    asks: true,
    run: ([entry]) => browser.askRename(entry!),
  },
  {
    label: t('common.delete'),
    Icon: Trash2,
    takes: 'some',
    isDanger: true,
    run: (some) => browser.askDelete(some),
  },
];
