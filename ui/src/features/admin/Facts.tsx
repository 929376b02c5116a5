import './admin.css';

// What is known of one thing; what is not known is left out.
export function Facts({ facts }: { facts: [label: string, value: string][] }) {
  return (
    <dl className="admin-facts" tabIndex={0}>
      {facts
        .filter(([, value]) => value)
        .map(([label, value]) => (
          <div key={label + value}>
            <dt>{label}</dt>
            <dd>
              <bdi>{value}</bdi>
            </dd>
          </div>
        ))}
    </dl>
  );
}
