import { createServer } from 'node:net';

/**
 * A free port of this machine: a test that needs the default server starts one there. Systems give ports from 32768 on
 * to servers that ask for any, so no other server of a test gets it by chance.
 */
async function freePort(): Promise<number> {
  const wanted = 20_000 + Math.floor(Math.random() * 12_000);
  const probe = createServer();
  const isFree = await new Promise<boolean>(resolve => {
    probe.once('error', () => resolve(false)).listen(wanted, '127.0.0.1', () => resolve(true));
  });
  if (!isFree) return freePort();
  await new Promise(resolve => probe.close(resolve));
  return wanted;
}

export const localServer: string | undefined = `http://127.0.0.1:${await freePort()}`;
