// A web site on this computer. The title of each page comes from its path: /one is "Page one". Some paths are
// special:
// /untitled has no title.
// /local redirects to an address on this computer (127.0.0.1).
// /endless redirects to an address with an extremely long host name.
import { once } from 'node:events';
import { createServer } from 'node:http';

export async function startSite(test) {
  const visits = [];
  const server = createServer(({ url, headers }, answer) => {
    visits.push(`http://${headers.host}${url}`);
    if (url === '/local') return answer.writeHead(302, { Location: local }).end();
    if (url === '/endless') return answer.writeHead(302, { Location: `foo://a${'%CC%81%CC%A3'.repeat(15_000)}` }).end();
    const title = url === '/untitled' ? '' : `<title>Page ${url.slice(1)}</title>`;
    answer.setHeader('Content-Type', 'text/html').end(`${title}<h1>Elsewhere</h1>`);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  test.after(() => server.close());
  const local = `http://127.0.0.1:${server.address().port}/`;
  return {
    visits,
    local,
    // The program does not show pages from this computer (127.0.0.1). So the site has two more addresses: a name on
    // the internet, and an IP address in the home network. Only programs that are started with `env` can reach the
    // site at these addresses.
    home: `http://192.168.0.1:${server.address().port}/`,
    address: `http://elsewhere.example:${server.address().port}/`,
    env: { QTWEBENGINE_CHROMIUM_FLAGS: '--host-resolver-rules="MAP elsewhere.example 127.0.0.1, MAP 192.168.0.1 127.0.0.1"' },
  };
}
