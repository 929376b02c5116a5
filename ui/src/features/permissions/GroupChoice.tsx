import { Choice } from '../../components/Choice';
import { t } from '../../texts';
import type { GroupTarget } from '../../backend/permissions';
import { useGroups } from './groups';

interface GroupChoiceProps {
  label: string;
  connectionId: string;
  target: GroupTarget;
  value: number;
  onChange: (groupId: number) => void;
}

// Chooses a group by its name. If the user may not see the current group, it is listed by its number, so that
// it can stay chosen.
export function GroupChoice({ label, connectionId, target, value, onChange }: GroupChoiceProps) {
  const groups = useGroups(connectionId, target) ?? [];
  const options = groups
    .filter(({ type }) => type === 1)
    .map(({ id, name }) => ({ value: String(id), label: name }));
  if (!options.some((option) => option.value === String(value))) {
    options.unshift({
      value: String(value),
      label: value ? t('permissions.hiddenGroup', { id: value }) : '–',
    });
  }
  return (
    <Choice
      label={label}
      value={String(value)}
      options={options}
      onChange={(chosen) => onChange(Number(chosen))}
    />
  );
}
