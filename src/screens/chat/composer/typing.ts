import { createListeners } from '@/basics/listeners';
import { hex } from '@/core/crypto/codecs';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { randomBytes } from '@/platform/random';

const POLL_MS = 1500;
const SIGNAL_MS = 2000;
const STOP_MS = 3000;
const NOBODY: readonly string[] = [];

export type TypingApi = { typing(body: object): Promise<{ peers: string[] }> };
export type TypingTarget = { peer: string } | { groupId: string };

/** All chats that are open in this process: one can type in a single place at a time. */
const open = new Set<{ stop(): void }>();

/** Tells the others in a chat that somebody types here, and who of them does. It runs from its creation to `close`. */
export function openTyping(api: TypingApi, target: TypingTarget) {
  const listeners = createListeners();
  const instance = hex(randomBytes(16));
  let peers = NOBODY;
  let isAlive = true;
  let isReading = false;
  /** The server knows no such chat: it isn't asked again. */
  let isGone = false;
  let requests = 0;
  let applied = 0;
  let signals = 0;
  let isTyping = false;
  let signalledAt = Number.NEGATIVE_INFINITY;
  let pause: ReturnType<typeof setTimeout> | undefined;

  const show = (next: readonly string[]) => {
    if (!isAlive || next.join() === peers.join()) return;
    peers = next;
    listeners.notify();
  };
  /** An answer that was overtaken by a later one counts for nothing. */
  const ask = async (body: object) => {
    const number = ++requests;
    const answer = await api.typing({ ...target, ...body });
    if (number < applied) return;
    applied = number;
    show(answer.peers);
  };
  const read = async () => {
    if (isReading || isGone) return;
    isReading = true;
    try {
      await ask({});
    } catch (error) {
      isGone = error instanceof ServerRequestError && error.status === 404;
      show(NOBODY);
    }
    isReading = false;
  };
  const signal = (active: boolean) => {
    isTyping = active;
    signalledAt = Date.now();
    ask({ instance, seq: ++signals, active }).catch(() => {});
  };

  const typing = {
    peers: () => peers,
    watch: listeners.add,
    /** To be called with every text of the composer. */
    change(text: string) {
      clearTimeout(pause);
      if (!text.trim()) return typing.stop();
      for (const other of open) if (other !== typing) other.stop();
      if (!isTyping || Date.now() - signalledAt >= SIGNAL_MS) signal(true);
      pause = setTimeout(typing.stop, STOP_MS);
    },
    stop() {
      clearTimeout(pause);
      if (isTyping) signal(false);
    },
    close() {
      typing.stop();
      isAlive = false;
      clearInterval(poll);
      open.delete(typing);
    },
  };
  open.add(typing);
  const poll = setInterval(read, POLL_MS);
  void read();
  return typing;
}
