// The maker's services on this computer: one server answers for all of them, well or badly, as a test wants it.
import { once } from 'node:events';
import { createServer } from 'node:http';

// `answers` holds what is said at each path: a value, sent as JSON, or a function of the request and the response.
// It may be changed at any time. `asked` lists what the program wanted, "GET /api.php?type=update-info".
export async function startServices(test, answers = {}) {
  const asked = [];
  const server = createServer((request, response) => {
    asked.push(`${request.method} ${request.url}`);
    const answer = answers[request.url.split('?')[0]];
    if (typeof answer === 'function') return answer(request, response);
    if (answer === undefined) return response.writeHead(404).end();
    response.setHeader('Content-Type', 'application/json').end(JSON.stringify(answer));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  test.after(() => {
    server.closeAllConnections();
    server.close();
  });
  const address = `http://127.0.0.1:${server.address().port}`;
  const names = ['forum', 'serverList', 'updates', 'news', 'catalog', 'licence', 'reports', 'games', 'nicknames'];
  return {
    address,
    answers,
    asked,
    // For "settings.json": each service lives here.
    services: Object.fromEntries(names.map((name) => [name, address])),
  };
}
