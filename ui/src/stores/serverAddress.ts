// "Voice.example" and "voice.example:9987" are the same server, and so are "::1" and "[::1]:9987".
export function isSameServer(one: string, other: string): boolean {
  return withoutUsualPort(one) === withoutUsualPort(other);
}

// Removes what the user copies along with an address out of a text: invisible characters, spaces, the end of
// a sentence or of a link. The invisible character that separates letters stays inside the address, because
// some Persian names need it.
export function cleanAddress(entered: string): string {
  const address = entered.replace(/^[\s\u061c\u200f]+|[\s\u061c\u200f]+$/g, '');
  // Some characters change the direction of text, so the field shows the address in another order. Without
  // them the program would connect to an address that the user has not seen. So nothing is removed.
  if (/[\u061c\u200f\u202b\u202d\u202e\u2067]/.test(address)) return entered;
  return address
    .replace(/(?![\u200c\u200d])\p{Cf}/gu, '')
    .replace(/\s*:\s*/g, ':')
    .replace(/^[\s\p{Cf}]+|[\s\p{Cf}./]+$/gu, '');
}

function withoutUsualPort(address: string): string {
  const text = address.trim().toLowerCase();
  const isBareIpv6 = /^[^[].*:/.test(text) && text.split(':').length > 2;
  return isBareIpv6 ? `[${text}]` : text.replace(/:9987$/, '');
}
