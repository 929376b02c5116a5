// "Voice.example" and "voice.example:9987" are the same server, and so are "::1" and "[::1]:9987".
export function isSameServer(one: string, other: string): boolean {
  return withoutUsualPort(one) === withoutUsualPort(other);
}

// Cleans up an address that was copied from a text: removes spaces, invisible characters and punctuation at
// the end. Only the invisible joiners between letters stay, because some Persian names need them.
export function cleanAddress(entered: string): string {
  const address = entered.replace(/^[\s\u061c\u200f]+|[\s\u061c\u200f]+$/g, '');
  // Some invisible characters change the direction of text, so that the address looks different from what it
  // is. Such an address is left unchanged. If they were removed, the program would connect to an address that
  // the user has never seen.
  if (/[\u061c\u200f\u202b\u202d\u202e\u2067]/.test(address)) return entered;
  return address
    .replace(/(?![\u200c\u200d])\p{Cf}/gu, '')
    .replace(/\s*:\s*/g, ':')
    .replace(/^https?:\/\/([^/?#]+).*/i, '$1') // a web page's address, copied from the browser
    .replace(/^[\s\p{Cf}]+|[\s\p{Cf}./]+$/gu, '');
}

function withoutUsualPort(address: string): string {
  const text = address.trim().toLowerCase();
  const isBareIpv6 = /^[^[].*:/.test(text) && text.split(':').length > 2;
  return isBareIpv6 ? `[${text}]` : text.replace(/:9987$/, '');
}
