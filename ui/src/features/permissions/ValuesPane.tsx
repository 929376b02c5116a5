import { Failure } from '../../components/Failure';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { notHereText } from '../../stores/menuLines';
import { mayElsewhere, permissionsFor, useMay } from '../../stores/rights';
import { matchingRows, type Permission, permissionTitle } from './catalog';
import type { Editing } from './editing';
import type { Effective, Source } from './effective';
import { Table } from './Table';
import { isSet, type Values } from './values';

interface ValuesPaneProps {
  editing: Editing;
  values: Values;
  effective?: ReadonlyMap<number, Effective>;
  nameSource?: (source: Source) => string;
}

// Returns the text that tells the user which permission they need to change the values on this page.
function missingPower(connectionId: string): string {
  const power = permissionTitle(permissionsFor.changePermissions[0]!);
  return mayElsewhere(connectionId, ...permissionsFor.changePermissions)
    ? notHereText(connectionId, power)
    : t('failure.powerTooLow', { permission: power });
}

export function ValuesPane({
  editing: { sections, filter },
  values,
  effective,
  nameSource,
}: ValuesPaneProps) {
  const held = useStore(values.held);
  const may = useMay(values.connectionId)(...permissionsFor.changePermissions);
  const { search, onlySet } = useStore(filter);
  if (!held) return null;
  const { entries, failure } = held;
  if (!entries) return failure ? <Failure text={failure} /> : <p className="hint">{t('form.loading')}</p>;
  const isWanted = ({ id, name }: Permission) =>
    !onlySet || isSet(entries.get(name)) || Boolean(effective?.has(id));
  const rows = matchingRows(sections, search, isWanted);
  return (
    <>
      <Failure text={failure} />
      {!may && <p className="hint">{missingPower(values.connectionId)}</p>}
      {rows.length > 0 ? (
        <Table
          key={JSON.stringify(held.subject)}
          rows={rows}
          held={held}
          values={values}
          effective={effective}
          nameSource={nameSource}
        />
      ) : (
        <p className="hint">{t(search ? 'permissions.notFound' : 'permissions.nothingSet')}</p>
      )}
    </>
  );
}
