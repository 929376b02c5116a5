import { ChevronDown, ChevronUp } from 'lucide-react';
import { useEffect, useState } from 'react';
import { disconnect } from '../../actions/connect';
import { quietly, request } from '../../backend/backend';
import type { Server } from '../../stores/servers';
import { t } from '../../texts';

interface ConnectButtonsProps {
  tab?: Server | null;
  isBusy: boolean;
  showMore: boolean;
  setShowMore: (showMore: boolean) => void;
  newTab?: boolean;
  setNewTab: (newTab: boolean) => void;
}

export function ConnectButtons(props: ConnectButtonsProps) {
  const { tab, isBusy, showMore, setShowMore, newTab, setNewTab } = props;
  const [hasServers, setHasServers] = useState(false);
  useEffect(() => {
    quietly(request('connection:list').then(({ connections }) => setHasServers(connections.length > 0)));
  }, []);
  return (
    <div className="connect-buttons">
      <button
        type="button"
        className="kq-btn quiet"
        aria-expanded={showMore}
        onClick={() => setShowMore(!showMore)}
      >
        {showMore ? <ChevronUp size={14} /> : <ChevronDown size={14} />}
        {t('connect.more')}
      </button>
      {hasServers && !tab && (
        <label className="check">
          <input type="checkbox" checked={newTab} onChange={(event) => setNewTab(event.target.checked)} />
          {t('connect.newTab')}
        </label>
      )}
      {tab && (
        <button type="button" className="kq-btn" onClick={(event) => disconnect(tab.id, event)}>
          {t(isBusy ? 'common.cancel' : 'common.close')}
        </button>
      )}
      <button type="submit" className="kq-btn kq-btn-primary" disabled={isBusy}>
        {t(isBusy ? 'connect.connecting' : 'connect.connect')}
      </button>
    </div>
  );
}
