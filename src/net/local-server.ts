/** The server of a build for local work: on a phone it is reached through a port forwarded to this machine. None in a released app. */
export const localServer: string | undefined = __DEV__ ? 'http://localhost:8080' : undefined;
