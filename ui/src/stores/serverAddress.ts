// "Voice.example" and "voice.example:9987" are one, and so are "::1" and "[::1]:9987".
export function isSameServer(one: string, other: string): boolean {
  return withoutUsualPort(one) === withoutUsualPort(other);
}

// What comes along when somebody copies an address out of a text: invisible characters, spaces, the end of a sentence or
// of a link. Some Persian names need the one that keeps letters apart.
export function cleanAddress(entered: string): string {
  const address = entered.replace(/^[\s\u061c\u200f]+|[\s\u061c\u200f]+$/g, '');
  // With these the field shows another address than the one that is left without them.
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
