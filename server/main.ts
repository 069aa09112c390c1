import { resolve } from 'node:path';
import { startServer } from './start';

/**
 * The server as a program of its own. Settings are environment variables:
 * RIVU_PORT (8080), RIVU_HOST (this machine alone), RIVU_DATA (folder `data`), RIVU_SITE (folder of the built browser
 * app), RIVU_SERVER_ID, RIVU_INVITES (tokens, separated by commas), RIVU_DEDICATED (logins, separated by commas, whose
 * people choose the quality of their calls), RIVU_ADMINISTRATORS (logins or public keys, separated by commas: whoever
 * has one gets the rights, and a login that is still free is registered with a code from the server's output),
 * RIVU_REGION (ru or eea), RIVU_PROXY=1 (one on this machine names in `X-Forwarded-For` who asks),
 * RIVU_EMAIL_RECOVERY=1 (once all administrators have registered, nobody new needs a recovery key), RIVU_CONSENT=1,
 * RIVU_SECURE_RELAY=1, RIVU_DEVELOPMENT=1.
 */
const { env } = process;
const port = Number(env.RIVU_PORT ?? 8080);
const folder = resolve(env.RIVU_DATA ?? 'data');

/** As people write lists: also with blanks, or a comma at the end. */
const listed = (names = '') =>
  names
    .split(',')
    .map(name => name.trim())
    .filter(Boolean);

function explain(error: NodeJS.ErrnoException): string {
  switch (error.code) {
    case 'EADDRINUSE':
      return `Port ${port} is busy: stop the program that uses it, or set RIVU_PORT.`;
    case 'EACCES':
    case 'EADDRNOTAVAIL':
    case 'EPERM':
    case 'EROFS':
    case 'ENOTDIR':
    case 'EEXIST':
    case 'SQLITE_CANTOPEN':
    case 'SQLITE_READONLY':
      return error.syscall === 'listen' || error.syscall === 'bind'
        ? `Can't listen on port ${port}: ${error.message}.`
        : `Can't write to the data folder ${folder}: choose another one with RIVU_DATA.`;
    case 'SQLITE_BUSY':
      return `Another server uses the data folder ${folder}: stop it, or set RIVU_DATA.`;
    case 'ENOSPC':
    case 'SQLITE_FULL':
    case 'SQLITE_IOERR_SHMSIZE':
      return 'The disk is full: free some space and try again.';
    default:
      return `The server didn't start: ${error.message}`;
  }
}

try {
  const server = await startServer({
    port,
    folder,
    ...(env.RIVU_HOST && { host: env.RIVU_HOST }),
    hasProxy: env.RIVU_PROXY === '1',
    ...(env.RIVU_SITE && { site: resolve(env.RIVU_SITE) }),
    ...(env.RIVU_SERVER_ID && { serverId: env.RIVU_SERVER_ID }),
    invites: listed(env.RIVU_INVITES),
    dedicated: listed(env.RIVU_DEDICATED?.toLowerCase()),
    administrators: listed(env.RIVU_ADMINISTRATORS?.toLowerCase()),
    region: env.RIVU_REGION === 'eea' ? 'eea' : 'ru',
    emailOnlyRecovery: env.RIVU_EMAIL_RECOVERY === '1',
    hasSecureRelay: env.RIVU_SECURE_RELAY === '1',
    development: env.RIVU_DEVELOPMENT === '1',
    asksConsent: (env.RIVU_CONSENT ?? env.RIVU_DEVELOPMENT) === '1',
  });
  console.log(`Rivu listens on ${server.url}`);
  const end = () => void server.close().then(() => process.exit(0));
  process.once('SIGINT', end);
  process.once('SIGTERM', end);
} catch (error) {
  console.error(explain(error as NodeJS.ErrnoException));
  process.exit(1);
}
