import { createServer } from 'node:net';

/**
 * A free port of this machine, for a server that a test finds there again after an absence. Systems give ports from 32768 on
 * to connections, and to servers that ask for any: no other one gets it by chance meanwhile.
 */
export async function freePort(): Promise<number> {
  const wanted = 20_000 + Math.floor(Math.random() * 12_000);
  const probe = createServer();
  const isFree = await new Promise<boolean>(resolve => {
    probe.once('error', () => resolve(false)).listen(wanted, '127.0.0.1', () => resolve(true));
  });
  if (!isFree) return freePort();
  await new Promise(resolve => probe.close(resolve));
  return wanted;
}
