import { theme } from './theme';

// Reads a token as it is seen on the window's background: '#rrggbb'.
export function colorReader() {
  const style = getComputedStyle(document.documentElement);
  const canvas = document.createElement('canvas').getContext('2d')!;
  return (token: string, below = '--kq-bg') => {
    for (const layer of ['--kq-bg', below, token]) {
      canvas.fillStyle = style.getPropertyValue(layer).trim();
      canvas.fillRect(0, 0, 1, 1);
    }
    const [red, green, blue] = canvas.getImageData(0, 0, 1, 1).data;
    return `#${((red! << 16) | (green! << 8) | blue!).toString(16).padStart(6, '0')}`;
  };
}

// Dark or white, whichever is easier to read on this colour.
export function textOn(color: string): '#06101f' | '#ffffff' {
  const [red, green, blue] = [1, 3, 5].map((at) => (parseInt(color.slice(at, at + 2), 16) / 255) ** 2.2);
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue! > 0.2 ? '#06101f' : '#ffffff';
}

// Authors of themes know the fills of buttons and menus by name, but not the text on them. One that names it wins.
const onFills = {
  '--kq-on-accent': '--kq-accent',
  '--kq-on-danger': '--kq-danger-solid',
  '--tkq-menu-on-hover': '--tkq-menu-hover',
};
const sheet = new CSSStyleSheet();

export function keepFillsReadable(): void {
  if (!document.adoptedStyleSheets.includes(sheet))
    document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
  if (!theme.get().id) return sheet.replaceSync('');
  const seen = colorReader();
  const texts = Object.entries(onFills).map(([text, fill]) => `${text}: ${textOn(seen(fill))};`);
  sheet.replaceSync(`:where(:root) { ${texts.join(' ')} }`);
}
