// Simulates the internet inside this computer. The test runs in a separate network without a connection to any other.
// A site in it has a name, a certificate and a public address.
import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

const name = 'forum.example';
const number = '198.51.100.7';

const furnish = `
ip link set lo up
ip address add ${number} dev lo
mount --bind "$0/hosts" /etc/hosts
mount --bind "$0/certificate" /etc/ssl/certs/ca-certificates.crt
exec "$@"`;

// Creates the private key and the certificate of a site, as the files "key" and "certificate" in a folder.
export function certify(folder, site) {
  const files = ['-keyout', join(folder, 'key'), '-out', join(folder, 'certificate')];
  const names = ['-subj', `/CN=${site}`, '-addext', `subjectAltName=DNS:${site}`];
  execFileSync('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-days', '2', ...names, ...files], { stdio: 'ignore' });
}

// Runs a test in the simulated internet. `run` gets the test's context and the simulated site, with its name, address
// and certificate. To answer the requests that the program sends to this site, pass the site to `startServices`.
export function testOutside(title, file, run) {
  const folder = process.env.KQ_OUTSIDE;
  if (folder) {
    const site = { name, number, key: readFileSync(join(folder, 'key')), cert: readFileSync(join(folder, 'certificate')) };
    return test(title, (t) => run(t, site));
  }
  test(title, () => {
    const made = mkdtempSync(join(tmpdir(), 'kq-outside-'));
    writeFileSync(join(made, 'hosts'), `127.0.0.1 localhost\n${number} ${name}\n`);
    certify(made, name);
    // Removes `NODE_TEST_CONTEXT` for the inner test. With this variable, the inner test would not print its results
    // as text, and the outer test could not show them.
    const { NODE_TEST_CONTEXT, ...env } = process.env;
    const network = ['--map-root-user', '--net', '--mount', 'bash', '-ec', furnish, made];
    const { status, stdout, stderr } = spawnSync('unshare', [...network, process.execPath, '--test', file], {
      env: { ...env, KQ_OUTSIDE: made },
      encoding: 'utf8',
    });
    assert.equal(status, 0, stdout + stderr);
  });
}
