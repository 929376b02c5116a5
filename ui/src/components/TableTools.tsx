import { RefreshCw, Search } from 'lucide-react';
import type { RefObject } from 'react';
import { t } from '../texts';
import { fits, labelOf, type TableAction } from './tableActions';

interface TableToolsProps<Row> {
  search: RefObject<HTMLInputElement | null>;
  wanted: string;
  look: (text: string) => void;
  goDown: () => void; // moves the keyboard focus from the search field into the table's rows
  reload?: () => void;
  actions: TableAction<Row>[];
  chosen: Row[];
  start: (action: TableAction<Row>) => void;
}

// The tools above the rows of a table: the search, and buttons for the actions.
export function TableTools<Row>(props: TableToolsProps<Row>) {
  const { search, wanted, look, goDown, reload, actions, chosen, start } = props;
  return (
    <div className="table-tools">
      <label className="table-search">
        <Search size={15} aria-hidden />
        <input
          ref={search}
          type="search"
          aria-label={t('table.search')}
          placeholder={t('table.search')}
          spellCheck={false}
          value={wanted}
          onChange={({ target }) => look(target.value)}
          onKeyDown={(event) => {
            if (event.key === 'Escape' && wanted) look('');
            else if (event.key === 'ArrowDown') goDown();
            else return;
            event.preventDefault();
          }}
        />
      </label>
      {reload && (
        <button
          className="icon-btn"
          aria-label={t('table.reload')}
          title={t('table.reload')}
          onClick={reload}
        >
          <RefreshCw size={15} />
        </button>
      )}
      {actions.map(
        (action) =>
          action.Icon && (
            <button
              key={action.label}
              className="kq-btn"
              disabled={!fits(action, chosen)}
              onClick={() => start(action)}
            >
              <action.Icon size={15} aria-hidden />
              {labelOf(action)}
            </button>
          ),
      )}
    </div>
  );
}
