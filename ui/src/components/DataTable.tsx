import './dataTable.css';
import { Clock, Inbox, SearchX, TriangleAlert } from 'lucide-react';
import {
  type KeyboardEvent,
  type MouseEvent,
  useDeferredValue,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { latinLetterOf } from '../actions/hotkeys';
import { showMenu } from '../actions/systemMenu';
import type { MenuEntries } from '../stores/menuLines';
import { t } from '../texts';
import { Failure } from './Failure';
import { EmptyState } from './EmptyState';
import { fits, labelOf, type TableAction } from './tableActions';
import { TableHead } from './TableHead';
import { TableTools } from './TableTools';
import { type Column, found, searchTexts, sorted, type Sorting } from './tableRows';
import { useNarrow } from './useNarrow';
import { selectionModeOf, useRows } from './useRows';

interface DataTableProps<Row> {
  label: string;
  rows: Row[] | null; // null = not loaded yet
  failure?: string;
  reload?: () => void;
  idOf: (row: Row) => string;
  // Pass the same array at each rendering. With a new array, the search has to read the texts of all rows
  // again.
  columns: Column<Row>[];
  actions?: TableAction<Row>[];
  empty: string; // the text if there are no rows at all
  sorting?: Sorting;
  staysOnTop?: (row: Row) => boolean; // such rows stay on top, however the table is sorted
  made?: string; // id of the row that the user has just created: selected once it appears
  isBare?: boolean; // no buttons, since the window has its own, and no search
  onSelect?: (rows: Row[]) => void;
  onSearch?: (text: string) => void; // for windows that can find more rows than the loaded ones
  note?: string;
  more?: { label: string; run: () => void }; // a button that loads more rows
  may?: (...anyOf: string[]) => boolean; // checks the user's permissions; without it, every action is allowed
}

const rowHeight = 32;

// A table with search, sorting, selection and actions for the selected rows. Only the visible rows are drawn.
export function DataTable<Row>(props: DataTableProps<Row>) {
  const {
    label,
    rows,
    failure = '',
    reload,
    idOf,
    columns,
    empty,
    onSelect,
    onSearch,
    note,
    more,
    may,
    staysOnTop,
    made,
    isBare,
  } = props;
  const actions = (props.actions ?? []).filter(({ needs }) => !needs || !may || may(...needs));
  const [wanted, setWanted] = useState('');
  const [sorting, setSorting] = useState<Sorting | null>(props.sorting ?? null);
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  const [current, setCurrent] = useState<string | null>(null);
  const search = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (made) setSelected(new Set([made]));
  }, [made]);

  const inOrder = useMemo(() => {
    const all = sorted(rows ?? [], columns, sorting);
    return staysOnTop ? [...all.filter(staysOnTop), ...all.filter((row) => !staysOnTop(row))] : all;
  }, [rows, columns, sorting]);
  const textsOf = useMemo(() => searchTexts(columns), [columns]);
  // React may update the list of matching rows later than the search field, so that typing is not delayed.
  const lookedFor = useDeferredValue(wanted);
  const shown = useMemo(() => found(inOrder, textsOf, lookedFor), [inOrder, textsOf, lookedFor]);
  // Rows that the search hides do not count as selected. Otherwise users could change rows that they do not
  // see.
  const chosen = useMemo(() => shown.filter((row) => selected.has(idOf(row))), [shown, selected]);
  const chosenIds = chosen.map(idOf).join('\n');
  useEffect(() => onSelect?.(chosen), [chosenIds, rows]);

  const { at, choose, drawn, focus, height, list, rowProps } = useRows({
    rows: shown,
    idOf,
    nameOf: columns[0]!.text,
    rowHeight,
    headHeight: rowHeight,
    current,
    selected,
    change(now) {
      if (now.current !== undefined) setCurrent(now.current);
      if (now.selected) setSelected(now.selected);
    },
    onKey,
  });
  // When the table appears, its search field gets the focus, unless another element already has it. If there
  // is no search field, the rows get it. The user can then search or use the arrow keys at once.
  useEffect(() => {
    if (document.activeElement === document.body) (search.current ?? list.ref.current)?.focus();
  }, []);

  const isNarrow = useNarrow(760);
  const inSight = isNarrow ? columns.filter(({ isExtra }) => !isExtra) : columns;
  const template = { gridTemplateColumns: inSight.map(({ width }) => width).join(' ') };

  const start = (action: TableAction<Row>, on = chosen) =>
    fits(action, on) && action.run(action.takes === 'nothing' ? [] : on);
  const startMain = (on: Row[]) => actions.find((action) => action.isMain && fits(action, on))?.run(on);
  const asText = (on: Row[]) => on.map((row) => columns.map(({ text }) => text(row)).join('\t')).join('\n');

  function onKey(event: KeyboardEvent, at: number): boolean {
    const { key, ctrlKey } = event;
    const byKey = actions.find((action) => action.key === key || (action.isDanger && key === 'Delete'));
    // If no row is selected, keys such as Enter and Delete apply to the focused row.
    const meant = chosen.length > 0 ? chosen : shown.slice(at, at + 1);
    if (key === 'Enter') startMain(meant);
    else if (byKey) start(byKey, meant);
    else if (ctrlKey && latinLetterOf(event) === 'a') setSelected(new Set(shown.map(idOf)));
    else if (ctrlKey && latinLetterOf(event) === 'c' && meant.length > 0)
      void navigator.clipboard.writeText(asText(meant));
    else return false;
    return true;
  }

  function openMenu(index: number, event: MouseEvent): void {
    event.preventDefault();
    const row = shown[index];
    if (!row) return;
    const on = selected.has(idOf(row)) ? chosen : [row];
    if (on !== chosen) choose(index, 'one');
    const entries: MenuEntries = actions
      .filter((action) => action.takes !== 'nothing' && fits(action, on))
      .map((action) => ({ label: labelOf(action), run: () => action.run(on) }));
    const copy = { label: t('common.copy'), run: () => void navigator.clipboard.writeText(asText(on)) };
    const { left, bottom } = event.currentTarget.getBoundingClientRect();
    // If the user has opened the menu with the keyboard, there is no pointer position. The menu then opens
    // below the row.
    const place =
      event.clientX || event.clientY ? { x: event.clientX, y: event.clientY } : { x: left, y: bottom };
    void showMenu([...entries, ...(entries.length > 0 ? (['-'] as const) : []), copy], place);
  }

  function look(text: string): void {
    setWanted(text);
    setCurrent(null); // the arrow keys then start at the first match
    onSearch?.(text);
  }

  const sortBy = (column: number) =>
    setSorting(sorting?.column === column ? { column, isDown: !sorting.isDown } : { column, isDown: false });

  return (
    <section className="data-table" aria-label={label}>
      {!isBare && (
        <TableTools
          search={search}
          wanted={wanted}
          look={look}
          goDown={() => {
            if (shown.length === 0) return;
            focus(at);
            choose(at, 'one');
          }}
          reload={reload}
          actions={actions}
          chosen={chosen}
          start={start}
        />
      )}
      {shown.length > 0 && <Failure text={failure} />}
      <div
        className="table-rows"
        role="grid"
        aria-label={label}
        aria-multiselectable
        aria-rowcount={shown.length + 1}
        {...list}
      >
        <TableHead
          columns={inSight}
          template={template}
          sorted={sorting && { by: columns[sorting.column]!, isDown: sorting.isDown }}
          sortBy={(column) => sortBy(columns.indexOf(column))}
        />
        {shown.length > 0 && (
          <div role="rowgroup" className="table-body" style={{ height }}>
            {drawn.map(({ index, start: top }) => {
              const row = shown[index]!;
              return (
                <div
                  key={idOf(row)}
                  {...rowProps(index)}
                  role="row"
                  aria-label={rowName(row, inSight)}
                  aria-rowindex={index + 2}
                  aria-selected={selected.has(idOf(row))}
                  style={{ ...template, transform: `translateY(${top}px)` }}
                  onMouseDown={(event) => event.button === 0 && choose(index, selectionModeOf(event))}
                  onDoubleClick={() => startMain([row])}
                  onContextMenu={(event) => openMenu(index, event)}
                >
                  {inSight.map(({ title, text, look, iconOf }) => {
                    const content = text(row);
                    const Icon = iconOf?.(row);
                    return (
                      <div key={title} role="gridcell" className={look?.(row)} title={content} dir="auto">
                        {Icon && <Icon size={16} aria-hidden />}
                        {content}
                      </div>
                    );
                  })}
                </div>
              );
            })}
          </div>
        )}
      </div>
      {shown.length === 0 && (
        <div className="table-empty" role={failure ? undefined : 'status'}>
          {failure ? (
            <EmptyState Icon={TriangleAlert}>
              <Failure text={failure} />
              {reload && (
                <button className="kq-btn" onClick={reload}>
                  {t('common.tryAgain')}
                </button>
              )}
            </EmptyState>
          ) : (
            <EmptyState Icon={rows === null ? Clock : rows.length === 0 ? Inbox : SearchX}>
              {rows === null
                ? t('table.reading')
                : rows.length === 0
                  ? empty
                  : t('table.notFound', { text: wanted })}
            </EmptyState>
          )}
        </div>
      )}
      {!isBare && (
        <p className="table-note hint">
          <span role="status">
            {[
              rows && rows.length > 0 && countText(shown.length, rows.length),
              chosen.length > 1 && t('table.selected', { count: chosen.length }),
              note,
            ]
              .filter(Boolean)
              .join(' · ')}
          </span>
          {more && (
            <button className="link-btn" onClick={more.run}>
              {more.label}
            </button>
          )}
        </p>
      )}
    </section>
  );
}

// The name of a row for screen readers. It includes the column titles, so that they say "Created: 3 May" and
// not just "3 May".
const rowName = <Row,>(row: Row, [first, ...others]: Column<Row>[]): string => {
  const told = others.map(({ title, text }) => text(row) && `${title}: ${text(row)}`);
  return [first?.text(row), first?.iconText?.(row), ...told].filter(Boolean).join(', ');
};

const countText = (shown: number, all: number): string =>
  shown === all
    ? t(all === 1 ? 'table.entry' : 'table.entries', { count: all })
    : t('table.some', { count: shown, all });
