// Letters of different scripts look alike: "bаnk.example" may have a Cyrillic "а". These are written together.
// Signs may look like the end of a host: "bank.example⁄a.evil.example" has no slash. So only letters and digits count.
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

// As machines write it: "xn--bnk-6cd.example". null for what is no host.
export function plainHost(host: string): string | null {
  try {
    return new URL(`https://${host}`).host;
  } catch {
    return null;
  }
}

// For whoever has to judge where something leads.
export const honestHost = (host: string): string =>
  looksLikeAnother(host) ? (plainHost(host) ?? host) : host;

// Where a link leads, unless its text says just that. Its author chooses the text, down to signs that look like a dot.
export function hostBeside(href: string, text: string): string | undefined {
  const place = /^\w+:\/\/(?:[^/?#\\]*@)?([^/?#\\]+)/.exec(href)?.[1];
  const host = place && plainHost(place);
  if (!host) return undefined;
  const said = /^(?:\w+:\/\/)?([^/?#\\@\s]+)(?:[/?#]\S*)?$/.exec(text.trim())?.[1];
  const withoutWww = (each: string) => each.replace(/^www\./, '');
  const isSaid = said && !looksLikeAnother(said) && withoutWww(plainHost(said) ?? '') === withoutWww(host);
  return isSaid ? undefined : host;
}
