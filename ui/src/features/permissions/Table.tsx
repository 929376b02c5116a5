import { useVirtualizer } from '@tanstack/react-virtual';
import { X } from 'lucide-react';
import { memo, useMemo, useRef } from 'react';
import { t } from '../../texts';
import { type Permission, type Row, valueText } from './catalog';
import type { Effective, Source } from './effective';
import { IconCell } from './IconCell';
import { NumberCell } from './NumberCell';
import { run } from '../../stores/dialogs';
import { isFirstRender } from '../../stores/firstRender';
import { permissionsFor, useMay } from '../../stores/rights';
import { useStore } from '../../stores/store';
import { type Change, type Entry, type Held, isSet, unset, type Values } from './values';

const headingHeight = 34;
const rowHeight = 46;

interface TableProps {
  rows: Row[];
  held: Held;
  values: Values;
  // Only for people: the permissions that a person has in effect, from all their groups and other sources, by
  // permission id.
  effective?: ReadonlyMap<number, Effective>;
  nameSource?: (source: Source) => string;
}

// All permissions of a group, channel or person, with fields to change them.
export function Table({ rows, held, values, effective, nameSource }: TableProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: (i) => ('heading' in rows[i]! ? headingHeight : rowHeight),
    // React identifies each row by its position in the table. So after a search, it reuses the existing rows,
    // which is much faster than creating new ones. `getItemKey` must be a new function each time the table is
    // rendered. Otherwise the virtualizer would keep the heights of the previous rows.
    getItemKey: (i) => i,
    overscan: useStore(isFirstRender) ? 0 : 2,
    // An estimate of the table's visible height. So the first rows can be rendered before the browser has
    // calculated the layout.
    initialRect: { width: 0, height: window.innerHeight * 0.7 },
  });
  const { subject, name, entries } = held;
  const holder = useMemo(() => ({ subject, name }), [subject, name]);
  const mayChange = useMay(values.connectionId)(...permissionsFor.changePermissions);
  return (
    <fieldset className="permission-table" disabled={!mayChange}>
      <div className="permission-columns" aria-hidden>
        <span />
        <span>{t(effective ? 'permissions.ownValue' : 'permissions.value')}</span>
        <span title={t('permissions.negatedTip')}>{t('permissions.negated')}</span>
        <span title={t('permissions.skipTip')}>{t('permissions.skip')}</span>
        <span title={t('permissions.grantTip')}>{t('permissions.grant')}</span>
        <span />
      </div>
      <div ref={scroller} className="permission-rows">
        <div
          role="list"
          aria-label={t('permissions.of', { name })}
          style={{ height: virtualizer.getTotalSize(), position: 'relative' }}
        >
          {virtualizer.getVirtualItems().map(({ index, key, start }) => {
            const row = rows[index]!;
            return (
              <div
                key={key}
                role="listitem"
                aria-setsize={rows.length}
                aria-posinset={index + 1}
                className="permission-place"
                style={{ transform: `translateY(${start}px)` }}
              >
                {'heading' in row ? (
                  <h2 className="permission-heading">{row.heading}</h2>
                ) : (
                  <PermissionRow
                    permission={row.permission}
                    entry={entries?.get(row.permission.name) ?? unset}
                    holder={holder}
                    values={values}
                    mayChange={mayChange}
                    effective={effective?.get(row.permission.id)}
                    nameSource={nameSource}
                  />
                )}
              </div>
            );
          })}
        </div>
      </div>
    </fieldset>
  );
}

interface PermissionRowProps {
  permission: Permission;
  entry: Entry;
  holder: Change['holder'];
  values: Values;
  mayChange: boolean;
  effective?: Effective;
  nameSource?: (source: Source) => string;
}

const PermissionRow = memo(function PermissionRow(props: PermissionRowProps) {
  const { permission, entry, holder, values, mayChange, effective, nameSource } = props;
  const { name, title, description, isSwitch } = permission;
  const { value, negated, skip, granted } = entry;
  const change = (part: Partial<Entry>) =>
    run(values.change({ holder, permission: name, before: entry, after: { ...entry, ...part } }));
  const setValue = (next: number | undefined) =>
    change(next === undefined ? { value: next, negated: false, skip: false } : { value: next });
  const label = (part: string) => `${title}: ${part}`;
  const tip = [title, description, name];
  if (effective && nameSource) {
    tip.push('', ...effective.all.map((each) => `${nameSource(each)}: ${valueText(permission, each.value)}`));
  }
  const valueLabel = label(t('permissions.value'));
  return (
    <div className={isSet(entry) ? 'permission is-set' : 'permission'}>
      <div className="permission-name" title={tip.filter(Boolean).join('\n')}>
        <span>{title}</span>
        {effective && nameSource ? (
          <Reason permission={permission} effective={effective} nameSource={nameSource} />
        ) : (
          <small dir="auto">{name}</small>
        )}
      </div>
      {isSwitch ? (
        <div role="group" aria-label={valueLabel} className="yes-no">
          {[1, 0].map((each) => (
            <button
              key={each}
              role="checkbox"
              aria-checked={value !== undefined && (value !== 0) === (each !== 0)}
              // If "yes" or "no" is already selected, a click on it removes the value. The second click of a
              // double click is ignored, because it would remove the value that the first click has set.
              onClick={({ detail }) =>
                detail < 2 &&
                setValue(value !== undefined && (value !== 0) === (each !== 0) ? undefined : each)
              }
            >
              {t(each ? 'permissions.yes' : 'permissions.no')}
            </button>
          ))}
        </div>
      ) : name === 'i_icon_id' ? (
        <IconCell label={valueLabel} connectionId={values.connectionId} value={value} open={() => setValue} />
      ) : (
        <NumberCell
          // If the user loses the right to change permissions while typing a number, the server refuses the
          // number. The field must not show it as if it were saved. So the `key` changes, and React creates a
          // new field without the typed number.
          key={`value ${mayChange}`}
          permission={name}
          label={valueLabel}
          value={value}
          onChange={setValue}
        />
      )}
      {(['negated', 'skip'] as const).map((flag) =>
        value === undefined ? (
          <span key={flag} />
        ) : (
          <input
            key={flag}
            type="checkbox"
            aria-label={label(t(`permissions.${flag}`))}
            checked={{ negated, skip }[flag]}
            onChange={({ target }) => change({ [flag]: target.checked })}
          />
        ),
      )}
      <NumberCell
        key={`grant ${mayChange}`}
        permission={name}
        label={label(t('permissions.grant'))}
        value={granted}
        onChange={(next) => change({ granted: next })}
      />
      {isSet(entry) ? (
        <button
          className="icon-btn small"
          aria-label={label(t('permissions.unset'))}
          title={t('permissions.unset')}
          onClick={() => change({ ...unset, value: undefined, granted: undefined })}
        >
          <X size={14} />
        </button>
      ) : (
        <span />
      )}
    </div>
  );
});

interface ReasonProps {
  permission: Permission;
  effective: Effective;
  nameSource: (source: Source) => string;
}

// Explains why a person has a permission or not. The source that decides comes first, and then those that it
// overrides.
function Reason({ permission, effective: { from, all }, nameSource }: ReasonProps) {
  return (
    <small className="reason">
      <b>{valueText(permission, from.value)}</b> {t('permissions.by', { name: nameSource(from) })}
      {all
        .filter((each) => each !== from)
        .map((each, i) => (
          <span key={i}>{` · ${nameSource(each)}: ${valueText(permission, each.value)}`}</span>
        ))}
    </small>
  );
}
