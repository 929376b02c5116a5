import './jump.css';
import { type KeyboardEvent, useState } from 'react';
import { Dialog, Modal, ModalOverlay } from 'react-aria-components';
import { reveal } from '../../actions/people';
import { ClientLight } from '../../components/ClientState';
import { isClient } from '../../stores/channelTree';
import type { Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { findNodes } from './findNodes';
import { isJumping } from './jumping';

// Finds a person or a channel by a part of the name and leads to the row in the tree.
export default function Jump({ server }: { server: Server }) {
  const [text, setText] = useState('');
  const [at, setAt] = useState(0);
  useStore(server.tree.shape);
  const found = findNodes(server.tree, text);

  function choose(index: number): void {
    const node = found[index];
    if (!node) return;
    isJumping.set(false);
    reveal(server, node.id);
  }
  function onKeyDown(event: KeyboardEvent): void {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) setAt(Math.max(0, Math.min(found.length - 1, at + step)));
    else if (event.key === 'Enter') choose(at);
    else return;
    event.preventDefault();
  }

  return (
    <ModalOverlay
      className="modal-overlay jump"
      isOpen
      isDismissable
      onOpenChange={(open) => !open && isJumping.set(false)}
    >
      <Modal className="modal">
        <Dialog className="dialog" aria-label={t('jump.label')}>
          <input
            type="text"
            role="combobox"
            autoFocus
            value={text}
            aria-label={t('jump.label')}
            placeholder={t('jump.label')}
            aria-expanded={found.length > 0}
            aria-controls="jump-list"
            aria-activedescendant={found[at] && `jump-${found[at].id}`}
            onChange={(event) => {
              setText(event.target.value);
              setAt(0);
            }}
            onKeyDown={onKeyDown}
          />
          <ul id="jump-list" role="listbox" aria-label={t('jump.found')}>
            {found.map((node, i) => (
              <li
                key={node.id}
                id={`jump-${node.id}`}
                role="option"
                aria-selected={i === at}
                onClick={() => choose(i)}
              >
                {isClient(node) ? <ClientLight client={node} /> : <span aria-hidden>#</span>}
                <bdi>{node.name}</bdi>
                <small>{isClient(node) && server.tree.get(node.parentId)?.name}</small>
              </li>
            ))}
          </ul>
          {text && found.length === 0 && <p className="hint">{t('jump.none')}</p>}
        </Dialog>
      </Modal>
    </ModalOverlay>
  );
}
