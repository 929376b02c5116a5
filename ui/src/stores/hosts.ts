// Letters of different scripts look alike: "bаnk.example" may have a Cyrillic "а". So all letters of a host
// must be of one script, or of East Asian scripts, which are written together. Other characters may look like
// the end of a host: "bank.example⁄a.evil.example" has no slash. So only letters, digits and ".:_-" are
// allowed.
const scripts = [
  'Latin',
  'Cyrillic',
  'Greek',
  'Arabic',
  'Hebrew',
  'Armenian',
  'Georgian',
  'Devanagari',
  'Bengali',
  'Tamil',
  'Thai',
].map((script) => `\\p{Script=${script}}`);
const asian = ['Han', 'Hiragana', 'Katakana', 'Hangul', 'Bopomofo'];
const inOneScript = [...scripts, asian.map((script) => `\\p{Script_Extensions=${script}}`).join('')].map(
  (letters) => new RegExp(`^[${letters}\\p{Nd}.:_-]*$`, 'u'),
);

const looksLikeAnother = (host: string): boolean => !inOneScript.some((letters) => letters.test(host));

// The host as browsers resolve it, in Punycode: "xn--bnk-6cd.example". null if the text is no host.
export function asciiHost(host: string): string | null {
  try {
    return new URL(`https://${host}`).host;
  } catch {
    return null;
  }
}

// The host as the user can safely judge it: in Punycode if its letters could imitate another host.
export const hostToShow = (host: string): string =>
  looksLikeAnother(host) ? (asciiHost(host) ?? host) : host;

// The host that a link leads to, or undefined if the link's text names just this host. The author of a link
// chooses its text, and may use characters that look like a dot.
export function undisclosedHost(href: string, text: string): string | undefined {
  const place = /^\w+:\/\/(?:[^/?#\\]*@)?([^/?#\\]+)/.exec(href)?.[1];
  const host = place && asciiHost(place);
  if (!host) return undefined;
  const said = /^(?:\w+:\/\/)?([^/?#\\@\s]+)(?:[/?#]\S*)?$/.exec(text.trim())?.[1];
  const withoutWww = (each: string) => each.replace(/^www\./, '');
  const isSaid = said && !looksLikeAnother(said) && withoutWww(asciiHost(said) ?? '') === withoutWww(host);
  return isSaid ? undefined : host;
}
