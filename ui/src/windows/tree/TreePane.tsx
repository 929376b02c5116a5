import { RefreshCw } from 'lucide-react';
import { askAddress, disconnect, reconnect } from '../../actions/connect';
import { hasEnded } from '../../backend/connection';
import { rootId } from '../../stores/channelTree';
import type { Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { say, t } from '../../texts';
import { ChannelTreeView } from './ChannelTreeView';

// The channel tree of a server, or the reason why there is none.
export function TreePane({ server }: { server: Server }) {
  const state = useStore(server.status, (status) => status.state);
  const error = useStore(server.status, (status) => status.error);
  const hasTree = useStore(server.tree.shape, () => server.tree.get(rootId) !== undefined);
  const hasAll = useStore(server.status, ({ info }) => info?.hasAllChannels ?? true);
  const isOver = hasEnded(state);
  return (
    <section className="channel-tree-pane">
      {hasTree && state === 'connected' ? (
        <>
          <ChannelTreeView key={server.id} server={server} />
          {!hasAll && <p className="hint tree-note">{t('tree.isCut')}</p>}
        </>
      ) : (
        <div className="tree-state">
          <strong>{t(`connection.${state}`)}</strong>
          {error && <p className="failure">{say(error)}</p>}
          <div className="button-row start">
            {isOver && (
              <>
                <button className="kq-btn kq-btn-primary" onClick={() => reconnect(server)}>
                  <RefreshCw size={14} />
                  {t('connection.retry')}
                </button>
                <button className="kq-btn" onClick={() => askAddress(server)}>
                  {t('connection.changeAddress')}
                </button>
              </>
            )}
            <button
              className="kq-btn"
              data-gives-up={!isOver || undefined}
              onClick={(event) => disconnect(server.id, event)}
            >
              {t(isOver ? 'common.close' : 'common.cancel')}
            </button>
          </div>
        </div>
      )}
    </section>
  );
}
