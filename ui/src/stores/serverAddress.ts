// "Voice.example" and "voice.example:9987" are one, and so are "::1" and "[::1]:9987".
export function isSameServer(one: string, other: string): boolean {
  return withoutUsualPort(one) === withoutUsualPort(other);
}

function withoutUsualPort(address: string): string {
  const text = address.trim().toLowerCase();
  const isBareIpv6 = /^[^[].*:/.test(text) && text.split(':').length > 2;
  return isBareIpv6 ? `[${text}]` : text.replace(/:9987$/, '');
}
