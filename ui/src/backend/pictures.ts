// The address under which the program hands out a picture from the web. Pages load none themselves: see
// src/features/pictures/pictures.h. `connectionId` names the server that the picture belongs to, if there is one.
export function outsidePicture(url: string, connectionId = ''): string {
  return `kq-picture://web/?${new URLSearchParams({ url, server: connectionId })}`;
}
