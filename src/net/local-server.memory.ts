import { freePort } from './test-server/free-port';

/** A test that needs the default server starts one there. */
export const localServer: string | undefined = `http://127.0.0.1:${await freePort()}`;
