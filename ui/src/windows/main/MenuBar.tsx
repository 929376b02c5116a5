import { Check } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { Button, Menu, MenuItem, MenuTrigger, Popover, Separator } from 'react-aria-components';
import { bindingLabel, hotkeyOf, bindingsOf, stillWrites } from '../../actions/hotkeys';
import { focusMessageField } from '../../components/messageField';
import { neighbour } from '../../components/tabs';
import { rowNamed } from '../../components/useRows';
import { titleBarHandlers, WindowButtons } from '../../components/WindowFrame';
import { refreshBookmarks } from '../../stores/bookmarks';
import type { MenuEntries, MenuEntry } from '../../stores/menuLines';
import { t } from '../../texts';
import { closeByCross } from './closing';
import { useMenus } from './useMenus';
import { useShortcuts } from './useShortcuts';

export function MenuBar() {
  const [open, setOpen] = useState<number | null>(null);
  const [byKeyboard, setByKeyboard] = useState(false); // opened by keyboard, so the first line gets the focus
  const menus = useMenus();

  useShortcuts(
    menus.flatMap(([, entries]) => entries),
    () => {
      setByKeyboard(true);
      setOpen(0);
    },
    open === null ? null : () => setOpen(null),
  );

  // The element that had the focus before the menu opened. It gets the focus back when the menu closes.
  // Otherwise the next key would open the menu again.
  const before = useRef<HTMLElement | null>(null);
  function giveFocusBack(): void {
    if (before.current) (document.activeElement as HTMLElement).blur();
    before.current?.focus({ preventScroll: true });
    before.current = null;
  }

  // While a menu is open, the user can open another one by moving the pointer to its title. An invisible
  // layer covers the window then, so the titles get no mouse events. Instead, the position of the pointer is
  // compared with the positions of the titles.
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

  // While a menu is open, the left and right arrow keys open the menus beside it.
  function onKeyDown(event: KeyboardEvent): void {
    const next = open === null ? undefined : neighbour([...menus.keys()], open, event);
    if (next === undefined) return;
    setByKeyboard(true);
    setOpen(next);
  }

  // Typed letters select the menu line that begins with them. If no line does, the user has probably opened
  // the menu by mistake with Alt while writing. The menu then closes, and the letters go into the message.
  const typed = useRef({ text: '', at: -Infinity });
  function onTyping(event: KeyboardEvent, entries: MenuEntries): void {
    const { key, timeStamp: at } = event;
    if (key.length !== 1 || event.ctrlKey || event.altKey || event.metaKey) return;
    // The user's own hotkeys, such as muting, also work while a menu is open.
    if (hotkeyOf(bindingsOf(event.nativeEvent))) return;
    const before = at - typed.current.at < stillWrites ? typed.current.text : '';
    typed.current = { text: before + key, at };
    const names = entries.flatMap((each) => (each === '-' || each.disabled ? [] : each.label));
    if (before + key === ' ' || rowNamed(names, 0, before + key) >= 0) return;
    typed.current.text = '';
    event.stopPropagation();
    flushSync(() => setOpen(null));
    focusMessageField(); // the browser then inserts the typed letter there
    if (before) document.execCommand('insertText', false, before);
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
              // Removes the role "dialog" from the menu. Screen readers would look for the name of the
              // dialog, and read out another part of the window instead.
              render={(props) => <div {...props} role={undefined} aria-labelledby={undefined} />}
            >
              <div onKeyDownCapture={(event) => onTyping(event, entries)} onKeyDown={onKeyDown}>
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
