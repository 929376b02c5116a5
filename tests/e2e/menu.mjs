import { spawnSync } from 'node:child_process';

// The position and size of the system's context menu on the screen, while one is open.
export function openMenu(program) {
  const ask = (...command) => spawnSync(command[0], command.slice(1), { encoding: 'utf8' }).stdout;
  // The window manager does not handle menus, so they have no `WM_STATE`. That is also true for tooltips.
  const isMenu = (properties) =>
    properties.includes('not found') &&
    /TYPE_(NORMAL|POPUP_MENU)/.test(properties) &&
    !properties.includes('TOOLTIP');
  const id = ask('xdotool', 'search', '--onlyvisible', '--pid', String(program.child.pid))
    .split('\n')
    .find((each) => each && isMenu(ask('xprop', '-id', each, 'WM_STATE', '_NET_WM_WINDOW_TYPE')));
  const [, x, y, width, height] = id
    ? (ask('xdotool', 'getwindowgeometry', '--shell', id).match(/-?\d+/g) ?? [])
    : [];
  return height && { x: Number(x), y: Number(y), width: Number(width), height: Number(height) };
}

// A test cannot read the entries of the system's menu. So this function records the entries that the page requests.
export const overhearMenus = (page) =>
  page.evaluate(() => {
    if (window.menuLines) return;
    window.menuLines = [];
    const { stringify } = JSON;
    JSON.stringify = (value, ...more) => {
      if (Array.isArray(value?.items) && 'x' in value) window.menuLines = value.items;
      return stringify(value, ...more);
    };
  });

// The labels of the open menu's enabled entries, from top to bottom.
export const menuLines = (page) =>
  page.evaluate(() => window.menuLines.filter(({ type, enabled }) => type !== 'separator' && enabled).map(({ label }) => label));

export async function downTo(page, line) {
  const lines = await menuLines(page);
  if (!lines.includes(line)) throw new Error(`no "${line}" in the menu: ${lines.join(', ')}`);
  return Array(lines.indexOf(line) + 1).fill('Down');
}
