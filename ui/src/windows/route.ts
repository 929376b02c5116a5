// A window's address is `index.html#NAME?PARAMETERS`; the main window has no name.
export interface Route {
  name: string;
  params: URLSearchParams;
}

export function parseRoute(hash: string): Route {
  const [, name = '', query = ''] = /^#?\/?([^?]*)\??(.*)$/s.exec(hash) ?? [];
  return { name, params: new URLSearchParams(query) };
}
