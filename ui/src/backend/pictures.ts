// The address under which a page gets a picture from the web. The program fetches the picture, because pages
// may not load any themselves: see src/features/pictures/pictures.h. `connectionId` names the server that the
// picture belongs to, if there is one.
export function outsidePicture(url: string, connectionId = ''): string {
  return `kq-picture://web/?${new URLSearchParams({ url, server: connectionId })}`;
}
