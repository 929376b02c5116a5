// Starts the test server, and can restart it on the same port.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { buildFolder } from './program.mjs';

export async function startServer(test, ...args) {
  let child;
  const start = async (port, ...more) => {
    child = spawn(join(buildFolder, 'test-server'), ['--port', String(port), '--orders', ...args, ...more]);
    const [line] = await once(child.stdout, 'data');
    return /127\.0\.0\.1:(\d+)/.exec(line)[1];
  };
  const stop = async () => {
    if (child.exitCode !== null || child.signalCode !== null) return;
    child.kill();
    await once(child, 'exit');
  };
  const port = await start(0);
  test.after(stop);
  return {
    address: `127.0.0.1:${port}`,
    get child() {
      return child;
    },
    stop,
    startAgain: (...more) => start(port, ...more),
  };
}
