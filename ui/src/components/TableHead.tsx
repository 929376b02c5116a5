import { ArrowDown, ArrowUp } from 'lucide-react';
import type { CSSProperties } from 'react';
import type { Column } from './tableRows';

interface TableHeadProps<Row> {
  columns: Column<Row>[];
  template: CSSProperties;
  sorted: { by: Column<Row>; isDown: boolean } | null;
  sortBy: (column: Column<Row>) => void;
}

export function TableHead<Row>({ columns, template, sorted, sortBy }: TableHeadProps<Row>) {
  return (
    <div role="rowgroup" className="table-head">
      <div role="row" aria-rowindex={1} style={template}>
        {columns.map((column) => {
          const { title } = column;
          const order = sorted?.by !== column ? 'none' : sorted.isDown ? 'descending' : 'ascending';
          return (
            <div key={title} role="columnheader" aria-sort={order}>
              <button onClick={() => sortBy(column)}>
                <span title={title}>{title}</span>
                {order === 'descending' && <ArrowDown size={12} aria-hidden />}
                {order === 'ascending' && <ArrowUp size={12} aria-hidden />}
              </button>
            </div>
          );
        })}
      </div>
    </div>
  );
}
