import { SendHorizontal } from 'lucide-react';
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { keepDraft, sendMessage, tellTyping } from '../../actions/messages';
import { areLettersStray, endStrayLetters, hasStrayLetters } from '../../actions/strayLetters';
import { AttachButton, AttachmentPreviews, useAttachments, useDrops } from './pictures/Attachments';
import { attachmentsOf, sendAttachments } from './pictures/sendAttachments';
import { hasFailed, isPrivate } from '../../stores/chat';
import type { Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { conversationName } from './conversationName';

const longest = 16_384; // bytes; the receivers cut off the rest of a message
// Commands that start a private message in other programs, such as "/msg". Users might type them here by
// habit. Here the text would be sent to everybody in the conversation, so the user has to confirm it.
const forOne = /^\/(w|whisper|msg|tell|pm|dm|r) /i;
// Milliseconds. If the user starts to type within this time after a search for a person, the text may be
// meant for that person only.
const longestAfterSearch = 3_000;
// Milliseconds. Users who are typing a text for another program may press Enter twice. So a second Enter
// within this time does not confirm a message.
const soonestConfirmed = 1_000;

// The server for which the user was typing when the message field was removed, for example because somebody
// has moved them to another channel. The next message field for this server takes the focus, so that the user
// can go on typing.
let interrupted: Server | null = null;

export function Composer({ server, conversation }: { server: Server; conversation: string }) {
  const { drafts } = server.chat;
  const [text, setText] = useState(drafts.get(conversation) ?? '');
  const box = useRef<HTMLTextAreaElement>(null);
  const state = useStore(server.status, (status) => status.state);
  const connected = state === 'connected';
  const conversationOf = (id: string) => server.chat.state.get().conversations[id];
  const name = conversationName(server, conversation, conversationOf(conversation));

  // `before` is the previous channel, if somebody has moved the user to another one while they were writing.
  // The user may not have noticed that, so they have to confirm that the message is for the new channel.
  const [before, setBefore] = useState<string | null>(null);
  const [isHeldBack, setHeldBack] = useState(false);

  const waits = (id: string) =>
    Boolean(drafts.get(id)?.trim()) ||
    hasFailed(conversationOf(id)?.unsent ?? []) ||
    attachmentsOf(server, id).get().files.length > 0;

  useLayoutEffect(() => {
    const field = box.current!;
    field.setSelectionRange(text.length, text.length); // the user continues at the end of a draft
    const { movedFrom } = server.chat;
    const wasWriting = interrupted === server;
    if (wasWriting) field.focus();
    if (movedFrom && conversation === server.chat.channel) {
      server.chat.movedFrom = null;
      if (wasWriting || waits(movedFrom)) setBefore(movedFrom);
    }
    return () => {
      if (document.activeElement === field) interrupted = server;
      queueMicrotask(() => {
        interrupted = null;
        // Avoids a memory leak. For their undo history, the browser keeps removed text fields in memory,
        // together with all elements around them. So take the field out of its parent element.
        if (!field.isConnected) field.remove();
      });
    };
  }, []);

  // True if the user has started to type right after a search for a person. In other programs, such a search
  // opens a private conversation, so the text may be meant for that person only. The user has to confirm it.
  const followsSearch = useRef(false);

  // When the user last pressed Enter on a message with stray letters. Infinity = they have typed on since.
  const enteredAt = useRef(Infinity);

  function endDoubts(): void {
    server.chat.foundPersonAt = -Infinity;
    setBefore(null);
    setHeldBack(false);
    endStrayLetters();
  }

  function write(next: string): void {
    if (!text) followsSearch.current = performance.now() - server.chat.foundPersonAt < longestAfterSearch;
    enteredAt.current = Infinity;
    setText(next);
    keepDraft(server, conversation, next);
  }
  const areDraftsRead = useStore(server.chat.draftsRead);
  useLayoutEffect(() => {
    if (!text) setText(drafts.get(conversation) ?? '');
  }, [areDraftsRead]);

  const attached = useAttachments(server, conversation);
  const [found] = useState({ text, files: attached.files });
  useDrops(server, conversation, attached, box);
  useLayoutEffect(() => {
    if (attached.unsaid) write([attached.takeUnsaid(), text].filter(Boolean).join('\n'));
  }, [attached.unsaid]);
  const hasPictures = attached.files.length > 0;
  const surplus = text.length > longest / 4 ? new TextEncoder().encode(text).length - longest : 0;

  const canSend = connected && surplus <= 0 && !attached.isBusy && (hasPictures || text.trim().length > 0);

  // Clears the field at once, so that the user can write the next message.
  function send(): void {
    if (!canSend) return;
    // If somebody has moved the user to another channel while they were writing, the message may be meant for
    // the people in the previous channel. So the user has to confirm it before it is sent. Only an older
    // draft for the new channel needs no confirmation, if the user has not changed it and nothing is unsent
    // in the previous channel.
    const isAsFound = text === found.text && attached.files === found.files;
    const isForOthers = before !== null && (!isAsFound || waits(before));
    const isForOne = !isPrivate(conversation) && (followsSearch.current || forOne.test(text));
    const now = performance.now();
    const isStray = hasStrayLetters() && now - enteredAt.current < soonestConfirmed;
    enteredAt.current = now;
    if (isStray || (!isHeldBack && (isForOthers || isForOne))) return setHeldBack(true);
    endDoubts();
    write('');
    box.current?.focus();
    if (hasPictures) void sendAttachments(server, conversation, text);
    else void sendMessage(server, conversation, text);
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    if (!event.repeat) send();
  }

  // Handles the space key on the send button if the message ends with an unfinished "@name". Some users press
  // Tab to complete the name, as in other programs. Here, Tab moves the focus to the send button, and the
  // next space would send the message. So the space is added to the message instead.
  function onSendKey(event: KeyboardEvent): void {
    if (event.key !== ' ' || !/(^|\s)@\S*$/.test(text)) return;
    event.preventDefault();
    box.current!.focus();
    box.current!.setSelectionRange(text.length, text.length);
    document.execCommand('insertText', false, ' ');
  }

  return (
    <>
      {surplus > 0 && (
        <p className="failure" role="status">
          {t('common.tooLong', { count: surplus })}
        </p>
      )}
      {(before || isHeldBack) && (
        <p className="hint" role="status">
          {isHeldBack
            ? t(isPrivate(conversation) ? 'composer.sendToPerson' : 'composer.sendHere', { name })
            : [
                t('channel.nowIn', { name }),
                before &&
                  waits(before) &&
                  t('composer.waits', {
                    name: conversationName(server, before, conversationOf(before)),
                  }),
              ]
                .filter(Boolean)
                .join(' ')}
        </p>
      )}
      <AttachmentPreviews attached={attached} />
      <div className="chat-input-row">
        <AttachButton attached={attached} disabled={!connected} added={() => box.current?.focus()} />
        <div className="growing-text" data-text={text}>
          <textarea
            ref={box}
            rows={1}
            dir={text ? 'auto' : undefined}
            value={text}
            data-unsent={hasPictures || text.trim() !== '' || undefined}
            // The field stays enabled during a reconnect, so that the user can continue to write.
            disabled={!connected && state !== 'reconnecting'}
            aria-label={t('chat.writeTo', { name })}
            placeholder={connected ? t('chat.writeTo', { name }) : t('chat.notConnected')}
            onChange={({ target }) => {
              write(target.value);
              // After the warning that the message may reach the wrong people, the user has deleted the whole
              // text. So the next text needs no warning.
              if (isHeldBack && !target.value) endDoubts();
              // So does deleting stray letters, but not within a second: the user may only correct a text for
              // another program, and still be typing it.
              else if (!target.value && !areLettersStray()) endStrayLetters();
              if (target.value) tellTyping(server, conversation);
            }}
            onKeyDown={onKeyDown}
            onPaste={(event) => attached.take(event.clipboardData) && event.preventDefault()}
          />
        </div>
        <button
          className="icon-btn"
          aria-label={t('chat.send')}
          title={t('chat.send')}
          disabled={!canSend}
          onClick={send}
          onKeyDown={onSendKey}
        >
          <SendHorizontal size={17} />
        </button>
      </div>
    </>
  );
}
