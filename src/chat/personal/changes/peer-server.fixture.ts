import { copyOfDevice, resetDevice, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import type { PeerPacket, SealedBox } from '@/core/crypto/sealed-packets';
import type { ServerClient } from '@/net/api/client/server-client';
import { type Friend, newChat, newFriend } from '../conversation/conversation.fixture';

/** What the server keeps for the friend of a chat. `refuses` sees every call, and fails it by throwing. */
export function newServer(friend = newFriend()) {
  const boxes = new Map<string, SealedBox>();
  const server = {
    friend,
    origin: 'https://rivu.test',
    calls: 0,
    refuses: (_path: string, _ids: readonly string[]) => {},
    withdrawn: new Set<string>(),
    revokedFiles: [] as string[][],
    /** Whom the user has blocked, on whatever device. */
    blocked: [] as string[],
    blocklist: async () => ({ peers: server.blocked }),
    call(path: string, ids: readonly string[]) {
      server.calls++;
      server.refuses(path, ids);
    },
    async send(_peer: string, id: string, _kind: string, box: SealedBox) {
      server.call('send', [id]);
      const known = boxes.get(id);
      if (known && known.ciphertext !== box.ciphertext) throw new Error('Another envelope has this id');
      if (!server.withdrawn.has(id)) boxes.set(id, box);
    },
    async revokePendingPersonal(_peer: string, id: string) {
      server.call('withdraw', [id]);
      server.withdrawn.add(id);
      boxes.delete(id);
    },
    async revokeFiles(ids: readonly string[]) {
      server.call('revoke', ids);
      server.revokedFiles.push([...ids]);
    },
    close() {},
    /** What the friend gets, in the order in which it came. */
    packets: (sender: string): PeerPacket[] => [...boxes.values()].map(box => friend.open(box, sender)),
  };
  return server;
}

export type Server = ReturnType<typeof newServer>;
export type Started = Awaited<ReturnType<typeof startChat>>;

/** Starts the app on the present device, with the chat connected. */
export async function startChat(server: Server) {
  const { chat, shown, identity } = await newChat(server.friend);
  await chat.load();
  chat.server = server as unknown as ServerClient;
  const received = () => server.packets(identity.publicKey);
  return { chat, shown, identity, received, server, friend: server.friend };
}

/**
 * Does `work` on the present device with a cut at each single write, and hands the app that starts after it to `check`. Gives
 * what that makes of the last time, which had no cut.
 */
export async function cutAtEachWrite<Result>(
  kind: 'killed' | 'one failure',
  friend: Friend,
  work: (started: Started) => Promise<unknown>,
  check: (started: Started, server: Server) => Promise<Result>,
): Promise<Result> {
  const before = copyOfDevice();
  for (let landed = 0; ; landed++) {
    resetDevice(before);
    const server = newServer(friend);
    const cut = await startChat(server);
    const writes = await withFailingWrite(landed, kind, () => work(cut));
    cut.chat.close();
    const next = await startChat(server);
    const result = await check(next, server);
    next.chat.close();
    if (writes <= landed) return result;
  }
}
