import { theme } from './theme';

// Returns a function that reads a colour token as '#rrggbb', the way it looks on the window's background.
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

const channels = (color: string): number[] =>
  [1, 3, 5].map((at) => parseInt(color.slice(at, at + 2), 16) / 255);

function luminance(color: string): number {
  const [red, green, blue] = channels(color).map((each) =>
    each <= 0.04045 ? each / 12.92 : ((each + 0.055) / 1.055) ** 2.4,
  );
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}

// The text colour for this background: dark or white, whichever is easier to read.
export const textOn = (color: string): '#06101f' | '#ffffff' =>
  luminance(color) > 0.2 ? '#06101f' : '#ffffff';

function contrast(one: string, other: string): number {
  const [dark, light] = [luminance(one), luminance(other)].sort((a, b) => a - b);
  return (light! + 0.05) / (dark! + 0.05);
}

const readable = 4.5;

// Makes a text colour readable on the background `ground`. It is mixed with as little black or white as
// necessary.
export function towardsText(wanted: string, text: string, ground: string): string {
  const end = luminance(text) > luminance(ground) ? 1 : 0;
  for (let part = 0; part < 1; part += 0.05) {
    const mixed = channels(wanted).map((each) => Math.round(255 * (each + (end - each) * part)));
    const color = `#${mixed.map((each) => each.toString(16).padStart(2, '0')).join('')}`;
    if (contrast(color, ground) >= readable) return color;
  }
  return text;
}

let seen: { theme: unknown; scheme: string; text: string; ground: string } | undefined;
let names: CanvasRenderingContext2D | undefined;

// Adjusts a colour that another user has chosen, so that it is readable here: their window may be light and
// this one dark.
export function readableColor(wanted: string): string {
  const { scheme = '' } = document.documentElement.dataset;
  if (seen?.theme !== theme.get() || seen.scheme !== scheme) {
    const read = colorReader();
    // The background on which text is hardest to read: a box in the brightest part of the window.
    const ground = read('--kq-glass-2', '--kq-glow-1');
    seen = { theme: theme.get(), scheme, text: read('--kq-text-2'), ground };
  }
  names ??= document.createElement('canvas').getContext('2d')!;
  // If `wanted` is not a valid colour, the canvas ignores it and keeps the colour that was set before. So set
  // the normal text colour first.
  names.fillStyle = seen.text;
  names.fillStyle = wanted;
  return /^#/.test(names.fillStyle) ? towardsText(names.fillStyle, seen.text, seen.ground) : seen.text;
}

// The colours of text on coloured backgrounds, each with its background. Theme authors set the backgrounds,
// but often do not know that there are tokens for the text. So the text colour is calculated from the
// background, unless the theme sets it.
const onFills = {
  '--kq-on-accent': '--kq-accent',
  '--settings-on-accent': '--settings-accent-fill',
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
