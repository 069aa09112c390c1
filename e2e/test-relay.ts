import { openRelaySocket, serveRelay } from '../server/relay/relay';

const USER = { username: 'caller', credential: 'secret' };

export type TestRelay = {
  /** What a call needs to use it. */
  readonly server: { urls: string[]; username: string; credential: string };
  /** From now on nothing gets through. */
  stop(): void;
  /** Lets things through again, but everybody has to come anew. */
  restart(): void;
  close(): void;
};

/** The relay of our server, alone, so that it can be taken away from a call. */
export async function startTestRelay(): Promise<TestRelay> {
  // It stays open all the time: somebody else could take the port of a closed one, and the call would look there in vain.
  const socket = await openRelaySocket('127.0.0.1', 0);
  const serve = () =>
    serveRelay(socket, {
      access: userName => (userName === USER.username ? { owner: '', password: USER.credential } : undefined),
      now: Date.now,
    });
  serve();
  return {
    server: { urls: [`turn:127.0.0.1:${socket.address().port}?transport=udp`], ...USER },
    stop: () => void socket.removeAllListeners('message'),
    restart: serve,
    close: () => void socket.close(),
  };
}
