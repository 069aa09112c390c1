import { openRelaySocket, serveRelay } from '../server/relay/relay';

const USER = { username: 'caller', credential: 'secret' };

export type TestRelay = {
  /** What a call needs to use it. */
  readonly server: { urls: string[]; username: string; credential: string };
  /** From now on nothing gets through. */
  stop(): void;
  /** Lets things through again, but everybody has to come anew. */
  restart(): Promise<void>;
};

/** The relay of our server, alone, so that it can be taken away from a call. */
export async function startTestRelay(): Promise<TestRelay> {
  const open = async (port: number) => {
    const socket = await openRelaySocket('127.0.0.1', port);
    serveRelay(socket, {
      access: userName => (userName === USER.username ? { owner: '', password: USER.credential } : undefined),
      now: Date.now,
    });
    return socket;
  };
  let socket = await open(0);
  const { port } = socket.address();
  return {
    server: { urls: [`turn:127.0.0.1:${port}?transport=udp`], ...USER },
    stop: () => void socket.close(),
    async restart() {
      socket = await open(port);
    },
  };
}
