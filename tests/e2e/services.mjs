// Fakes all the maker's services with a single server on this computer. Each test decides what the server answers.
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { createServer as createSecretServer } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

// `answers` contains an answer for each path: a value to send as JSON, or a function of the request and the response.
// A test can change `answers` at any time. `asked` lists the program's requests, like "GET
// /api.php?type=update-info". With `site`, the services have a public address, see outside.mjs.
export async function startServices(test, answers = {}, site) {
  const asked = [];
  const server = (site ? createSecretServer(site) : createServer()).on('request', (request, response) => {
    asked.push(`${request.method} ${request.url}`);
    const answer = answers[request.url.split('?')[0]];
    if (typeof answer === 'function') return answer(request, response);
    if (answer === undefined) return response.writeHead(404).end();
    response.setHeader('Content-Type', 'application/json').end(JSON.stringify(answer));
  });
  server.listen(site ? 443 : 0, site?.number ?? '127.0.0.1');
  await once(server, 'listening');
  test.after(() => {
    server.closeAllConnections();
    server.close();
  });
  const address = site ? `https://${site.name}` : `http://127.0.0.1:${server.address().port}`;
  const names = ['forum', 'serverList', 'updates', 'news', 'catalog', 'licence', 'reports', 'games', 'nicknames'];
  return {
    address,
    answers,
    asked,
    // The list of services for "settings.json". All have the address of this fake server.
    services: Object.fromEntries(names.map((name) => [name, address])),
  };
}

// Packs the content of a folder into a ZIP archive.
export function zipOf(folder) {
  const file = `${folder}.zip`;
  execFileSync('python3', ['-m', 'zipfile', '-c', file, '.'], { cwd: folder });
  const bytes = readFileSync(file);
  rmSync(file);
  return bytes;
}

// Fills the catalog with the theme "Lake", the sound pack "Tones" (a long tone for two events), and some broken sound
// packs.
export function fillCatalog({ address, answers }) {
  const archive = (make) => {
    const folder = mkdtempSync(join(tmpdir(), 'kq-offer-'));
    make(folder);
    const bytes = zipOf(folder);
    rmSync(folder, { recursive: true });
    return bytes;
  };
  const theme = archive((folder) => writeFileSync(join(folder, 'theme.css'), ':root { --kq-accent: #224466; }'));
  const pack = archive((folder) => {
    execFileSync('sox', ['-n', '-r', '44100', join(folder, 'tone.wav'), 'synth', '2', 'sine', '440', 'gain', '-10']);
    const files = ['sound.test', 'sound.activated'].map((key) => ({ key, file: 'tone.wav' }));
    writeFileSync(join(folder, 'mapping.json'), JSON.stringify(files));
    writeFileSync(join(folder, 'pack.json'), '{"name":"Tones"}');
  });
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><rect width="8" height="8" fill="teal"/></svg>';
  const send = (type, body) => (_, response) => response.setHeader('Content-Type', type).end(body);
  const offers = [
    ['theme', 'Lake', send('application/zip', theme), send('image/svg+xml', picture)],
    ['soundpack', 'Tones', send('application/zip', pack), send('image/svg+xml', picture)],
    ['soundpack', 'Page', send('text/html', '<p>Please log in</p>'), send('text/html', '<p>Please log in</p>')],
    ['soundpack', 'Gone', undefined, undefined],
    ['soundpack', 'Half', (_, response) => response.writeHead(200, { 'Content-Length': 2 * pack.length }).write(pack, () => response.destroy())],
  ];
  const items = offers.map(([type, name, file, image], id) => {
    answers[`/${name}`] = file;
    answers[`/${name}.image`] = image;
    return { id, type, name, download_url: `${address}/${name}`, image_url: `${address}/${name}.image`, size_bytes: 2_000_000 };
  });
  answers['/api/packs.php'] = { ok: true, items };
}
