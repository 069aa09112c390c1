const { origin, hostname } = globalThis.location;

/**
 * A page talks to the server that delivered it. Accounts and contacts are bound to its address, so a page of
 * `localhost` names it as the one of 127.0.0.1 does: two windows on one machine are on one server.
 */
export const localServer: string | undefined =
  hostname === 'localhost' ? origin.replace(hostname, '127.0.0.1') : origin;
