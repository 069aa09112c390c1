/** A page talks to the server that delivered it. */
export const localServer: string | undefined = globalThis.location.origin;
