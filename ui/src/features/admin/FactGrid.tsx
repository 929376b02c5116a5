import './admin.css';
import { t } from '../../texts';

const most = 100; // limits the number of entries: a page with thousands of bans would freeze

// A list of labels and values, for example the name, reason and duration of a ban. Empty values are left out.
export function FactGrid({ facts }: { facts: [label: string, value: string][] }) {
  const known = facts.filter(([, value]) => value);
  return (
    <dl className="admin-facts" tabIndex={0}>
      {known.slice(0, most).map(([label, value]) => (
        <div key={label + value}>
          <dt>{label}</dt>
          <dd>
            <bdi>{value}</bdi>
          </dd>
        </div>
      ))}
      {known.length > most && (
        <div>
          <dt />
          <dd>{t('common.moreNames', { count: known.length - most })}</dd>
        </div>
      )}
    </dl>
  );
}
