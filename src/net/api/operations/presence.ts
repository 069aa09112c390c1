import { isHex, isRecord } from '@/basics/record-checks';
import type { ConnectionMode } from '@/core/formats/connection-mode';
import { ServerRequestError } from '../client/request-errors';
import type { ServerClient } from '../client/server-client';
import { nextJointPresenceSequence } from '../records/presence-and-privacy';

type PresencePeer = { readonly publicKey: string; readonly mode: ConnectionMode };

/** The people whose presence an instance follows, and the server's name for this list. */
export type PresenceAudience = {
  readonly instance: string;
  readonly peers: readonly PresencePeer[];
  readonly version: string;
};

/** What an instance of the app says of itself. */
export type PresenceReport = {
  visible: boolean;
  busy: boolean;
  callSession?: string | undefined;
  instance: string;
  /** The contact whose chat is on the screen. */
  focus?: string | undefined;
};

const MOST_TYPING = 50;

export const presenceOperations = {
  /** Reads who is typing in a chat, and says so of this side when the body carries a signal. */
  async typing(this: ServerClient, body: object): Promise<{ peers: string[] }> {
    const reply = await this.request('/api/typing', body);
    const peers = isRecord(reply) ? reply.peers : undefined;
    if (!Array.isArray(peers) || peers.length > MOST_TYPING || !peers.every(peer => isHex(peer, 64))) {
      throw new Error('Неверный статус набора.');
    }
    return { peers: [...peers] };
  },

  /** Reports this instance, and reads the first page of who of `contacts` is there. Their list is sent only when it changed. */
  async presence(
    this: ServerClient,
    contacts: readonly PresencePeer[],
    { visible, busy, callSession, instance, focus }: PresenceReport,
  ): Promise<unknown> {
    const report = {
      paged: true,
      visible,
      busy,
      callSession,
      instance,
      focus,
      callProtocol: 2,
      ...(isHex(instance, 32) && { focusSeq: nextJointPresenceSequence() }),
    };
    const peers = contacts.map(({ publicKey, mode }) => ({ publicKey, mode }));
    const known = this.presenceAudience;
    if (known?.instance === instance && arePeersEqual(known.peers, peers)) {
      try {
        return await this.request('/api/presence', { ...report, audienceVersion: known.version });
      } catch (error) {
        // The server has forgotten the list.
        if (!(error instanceof ServerRequestError && error.status === 409)) throw error;
      }
    }
    const reply = await this.request('/api/presence', { ...report, peers });
    const version = isRecord(reply) ? reply.audienceVersion : undefined;
    this.presenceAudience = typeof version === 'string' ? { instance, peers, version } : undefined;
    return reply;
  },

  presencePage(this: ServerClient, instance: string, audienceVersion: string, offset: number): Promise<unknown> {
    return this.request('/api/presence/page', { instance, audienceVersion, offset });
  },
};

/** The order counts: the server's pages follow it. */
function arePeersEqual(one: readonly PresencePeer[], other: readonly PresencePeer[]): boolean {
  return (
    one.length === other.length &&
    one.every(({ publicKey, mode }, place) => publicKey === other[place]!.publicKey && mode === other[place]!.mode)
  );
}
