import { Check } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { Button, Menu, MenuItem, MenuTrigger, Popover, Separator } from 'react-aria-components';
import { connectFavorite, disconnectAll, leave } from '../../actions/connect';
import { bindingLabel } from '../../actions/hotkeys';
import { askNickname } from '../../actions/people';
import { openDialogWindow } from '../../actions/windows';
import { request, tellWindow } from '../../backend/backend';
import { neighbour } from '../../components/tabs';
import { titleBarHandlers, WindowButtons } from '../../components/WindowFrame';
import { features } from '../../features';
import { type MenuEntries, type MenuEntry, offered } from '../../stores/menuLines';
import { chooseItems } from '../../features/statusItems/items';
import { addFavorite, bookmarks, isAmong, refreshBookmarks } from '../../stores/bookmarks';
import { type ChatState, isPrivate } from '../../stores/chat';
import { run } from '../../stores/dialogs';
import { activateServer, connections, goToServer, tabName } from '../../stores/servers';
import { useService } from '../../stores/services';
import { changeSettings, settings } from '../../stores/settings';
import { colorScheme, theme } from '../../stores/theme';
import { Store, useStore } from '../../stores/store';
import { popTreeOut, toggleView, view } from '../../stores/view';
import { setDeafened, setMuted, voice } from '../../stores/voice';
import { t } from '../../texts';
import { askClearConversation } from '../chat/askClear';
import { closeOpenConversation, isClosingConversations } from '../chat/conversationTabs';
import { closeByCross } from './closing';
import { isJumping } from './jumping';
import { useShortcuts } from './useShortcuts';

const noChat = new Store<ChatState | null>(null);

export function MenuBar() {
  const [open, setOpen] = useState<number | null>(null);
  const [byKeyboard, setByKeyboard] = useState(false); // then the first line is ready to be chosen
  const { active, list } = useStore(connections);
  const saved = useStore(bookmarks);
  const shown = useStore(view);
  // Not the whole state: that changes with every word, and the menus are costly to build.
  const muted = useStore(voice, (state) => state?.muted ?? false);
  const deafened = useStore(voice, (state) => state?.deafened ?? false);
  const hasTheme = useStore(theme, ({ id }) => id !== '');
  const { colorScheme: chosenScheme } = useStore(settings);
  const hasList = useService('serverList');
  const openPrivate = useStore<ChatState | null, boolean>(active?.chat.state ?? noChat, (chat) =>
    Boolean(chat && isPrivate(chat.active)),
  );

  const toggle = (label: string, part: Parameters<typeof toggleView>[0], disabled = false): MenuEntry => ({
    label,
    checked: shown[part],
    disabled,
    run: () => toggleView(part),
  });

  const added = (menu: 'self' | 'administration' | 'extras' | 'help') =>
    offered(
      active?.id,
      features.flatMap(({ menus }) => menus?.[menu]?.(active) ?? []),
    );

  const menus: [string, MenuEntries][] = [
    [
      t('menu.connections'),
      [
        { label: t('menu.connect'), keys: 'ctrl+t', run: () => run(request('app:open-connect-window')) },
        ...(hasList
          ? [{ label: t('menu.serverList'), run: () => run(request('app:open-server-list-window')) }]
          : []),
        {
          label: t('menu.disconnect'),
          keys: openPrivate ? undefined : 'ctrl+w',
          disabled: !active,
          run: () => active && run(leave(active.id, isClosingConversations(active))),
        },
        {
          label: t('menu.disconnectAll'),
          disabled: list.length < 2,
          run: () => run(disconnectAll()),
        },
        '-',
        ...list.slice(0, 9).map((each, i) => ({
          label: tabName(each, list),
          keys: `ctrl+${i + 1}`,
          checked: each.id === active?.id,
          run: () => run(activateServer(each.id)),
        })),
        {
          label: t('menu.nextServer'),
          keys: 'ctrl+tab',
          repeats: true,
          disabled: list.length < 2,
          run: () => goToServer(1),
        },
        {
          label: t('menu.previousServer'),
          keys: 'ctrl+shift+tab',
          repeats: true,
          disabled: list.length < 2,
          run: () => goToServer(-1),
        },
        '-',
        { label: t('menu.quit'), run: () => tellWindow('plugin:window|close') },
      ],
    ],
    [
      t('menu.favorites'),
      [
        ...saved.map((bookmark) => ({
          label: bookmark.label,
          run: () => run(connectFavorite(bookmark)),
        })),
        ...(saved.length > 0 ? (['-'] as const) : []),
        {
          label: t('menu.addFavorite'),
          disabled: !active || isAmong(saved, active.address),
          run: () => active && run(addFavorite(active)),
        },
        { label: t('menu.manageFavorites'), run: () => openDialogWindow('favorites') },
      ],
    ],
    [
      t('menu.self'),
      [
        {
          label: t('menu.muteMicrophone'),
          checked: muted,
          run: () => run(setMuted(!muted)),
        },
        {
          label: t('menu.muteSound'),
          checked: deafened,
          run: () => run(setDeafened(!deafened)),
        },
        '-',
        { label: t('menu.changeNickname'), disabled: !active, run: () => active && askNickname(active) },
        { label: t('menu.profiles'), run: () => run(request('app:open-profiles-window')) },
        ...added('self'),
      ],
    ],
    [
      t('menu.view'),
      [
        { label: t('menu.jump'), keys: 'ctrl+k', disabled: !active, run: () => isJumping.set(true) },
        { label: t('menu.find'), keys: 'ctrl+f', disabled: !active, run: () => active?.chat.find() },
        {
          label: t('menu.clearChat'),
          disabled: !active,
          run: () => active && askClearConversation(active),
        },
        {
          label: t('menu.closeConversation'),
          keys: openPrivate ? 'ctrl+w' : undefined,
          disabled: !openPrivate,
          run: () => active && closeOpenConversation(active),
        },
        '-',
        toggle(t('menu.toolbar'), 'showToolbar'),
        toggle(t('toolbar.volume'), 'showMasterVolume', !shown.showToolbar),
        toggle(t('menu.serverTabs'), 'showServerTabs'),
        toggle(t('menu.infoPanel'), 'showInfoPanel'),
        toggle(t('menu.hostBanner'), 'showHostBanner', !shown.showInfoPanel),
        toggle(t('menu.statusBar'), 'showStatusBar'),
        { label: t('menu.statusItems'), disabled: !shown.showStatusBar, run: chooseItems },
        '-',
        {
          label: t('menu.treeWindow'),
          checked: shown.channelTreePoppedOut,
          run: () => popTreeOut(!shown.channelTreePoppedOut),
        },
        {
          label: t('menu.light'),
          checked: colorScheme() === 'light',
          disabled: hasTheme,
          run: () => changeSettings({ colorScheme: chosenScheme === 'light' ? 'dark' : 'light' }),
        },
      ],
    ],
    [t('menu.administration'), added('administration')],
    [
      t('menu.extras'),
      [
        ...added('extras'),
        '-',
        { label: t('menu.settings'), run: () => run(request('app:open-settings-window', {})) },
      ],
    ],
    [t('menu.help'), added('help')],
  ];

  useShortcuts(
    menus.flatMap(([, entries]) => entries),
    () => {
      setByKeyboard(true);
      setOpen(0);
    },
    open === null ? null : () => setOpen(null),
  );

  // A title takes the focus when it is pressed. With the mouse that is no place to stay: the keys would open the menu
  // again.
  const before = useRef<HTMLElement | null>(null);
  function giveFocusBack(): void {
    if (before.current) (document.activeElement as HTMLElement).blur();
    before.current?.focus({ preventScroll: true });
    before.current = null;
  }

  // An open menu covers the whole window unseen, so the titles cannot feel the pointer themselves.
  const titles = useRef<HTMLElement>(null);
  useEffect(() => {
    if (open === null) return;
    const follow = ({ x, y }: MouseEvent) => {
      const boxes = [...titles.current!.children].map((title) => title.getBoundingClientRect());
      const at = boxes.findIndex(({ left, right, bottom }) => x >= left && x < right && y < bottom);
      if (at >= 0) setOpen(at);
    };
    window.addEventListener('mousemove', follow);
    return () => window.removeEventListener('mousemove', follow);
  }, [open]);

  // In an open menu the arrow keys also lead to its neighbours.
  function onKeyDown(event: KeyboardEvent): void {
    const next = open === null ? undefined : neighbour([...menus.keys()], open, event);
    if (next === undefined) return;
    setByKeyboard(true);
    setOpen(next);
  }

  return (
    <header className="menu-bar" {...titleBarHandlers}>
      <img src="./brand/logo-128.png" alt="" width={20} height={20} draggable={false} />
      <nav
        ref={titles}
        aria-label={t('menu.label')}
        onPointerDownCapture={() => void (before.current = document.activeElement as HTMLElement)}
      >
        {menus.map(([title, entries], i) => (
          <MenuTrigger
            key={title}
            isOpen={open === i}
            onOpenChange={(isOpen) => {
              if (isOpen) {
                refreshBookmarks();
                giveFocusBack();
              }
              setByKeyboard(false);
              setOpen(isOpen ? i : null);
            }}
          >
            <Button className="menu-title">{title}</Button>
            <Popover
              className="menu-popover"
              placement="bottom start"
              offset={2}
              // Not a dialog: screen readers would look for its name, and read out another part of the window.
              render={(props) => <div {...props} role={undefined} aria-labelledby={undefined} />}
            >
              <div onKeyDown={onKeyDown}>
                <Menu aria-label={title} {...(byKeyboard && { autoFocus: 'first' })}>
                  {entries.map(menuEntry)}
                </Menu>
              </div>
            </Popover>
          </MenuTrigger>
        ))}
      </nav>
      <WindowButtons close={closeByCross} />
    </header>
  );
}

function menuEntry(entry: MenuEntry | '-', i: number): ReactNode {
  if (entry === '-') return <Separator key={i} />;
  const { label, checked, disabled, keys, run: action } = entry;
  return (
    <MenuItem
      key={i}
      textValue={label}
      isDisabled={disabled}
      onAction={action}
      aria-keyshortcuts={keys && bindingLabel(keys, '+')}
      aria-label={checked ? t('menu.checked', { label }) : label}
    >
      <span className="menu-check">{checked && <Check size={14} />}</span>
      {label}
      {keys && <kbd data-keys={bindingLabel(keys, '+')} />}
    </MenuItem>
  );
}
