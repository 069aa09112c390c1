/*
 * Asks the server what a call needs: who may take it, which signals and routes to use, the relay
 * credentials and the quality policies. The methods run on a ServerClient as `this` and use its
 * request, mode, origin and instance. Some reads go through orWhenUnknown, which turns a 404 into
 * a default, and the default then passes through the same parser as a real reply. Other failures
 * reach the caller.
 */
import { isRecord } from '@/basics/record-checks';
import { serverTransportTurnHosts } from '@/net/route/server-route';
import { assertActionAllowed } from '../access/allowed-actions';
import { ServerRequestError } from '../client/request-errors';
import type { ServerClient } from '../client/server-client';
import { type CallRoutingPolicy, parseCallRoutingPolicy, RELAY_CALL_POLICY } from '../records/call-routing';
import { type MediaQualitySettings, parseMediaQualitySettings } from '../records/media-quality';
import { parseQualityAccessSnapshot, type QualityAccess, type QualityLimits } from '../records/quality-access';
import { cachedTurn, type TurnServer } from '../records/relay-credentials';
import { DEFAULT_VOICE_POLICY, parseVoicePolicy, type VoicePolicy } from '../records/voice-policy';

export const callOperations = {
  /** Whoever gets `ok` may go on with the call: another device of the same person may have taken it. */
  claimCall(
    this: ServerClient,
    peer: string,
    session: string,
    instance: string,
    togetherEnvelope?: object,
  ): Promise<unknown> {
    return this.request('/api/calls/claim', { peer, session, instance, togetherEnvelope });
  },

  releaseCall(this: ServerClient, session: string, instance: string): Promise<unknown> {
    return this.request('/api/calls/release', { session, instance });
  },

  // This and the reservation below always speak for the client's own instance, while claimCall and
  // releaseCall take one from the caller.
  nativeCallStatus(this: ServerClient, session: string, peer: string): Promise<unknown> {
    return this.request('/api/native/calls/status', { session, peer, instance: this.instance });
  },

  nativeCallReserve(this: ServerClient, session: string, peer: string): Promise<unknown> {
    return this.request('/api/native/calls/reserve', { session, peer, instance: this.instance });
  },

  nativeCallEnd(
    this: ServerClient,
    session: string,
    peer: string,
    reason: string,
    instance?: string,
  ): Promise<unknown> {
    // Falls back to the client's own instance only when none is given; an empty string would be
    // sent as it is.
    return this.request('/api/native/calls/end', { session, peer, instance: instance ?? this.instance, reason });
  },

  /** Which signals the contact's app understands. */
  async callProtocol(this: ServerClient, peer: string): Promise<1 | 2> {
    const read = this.request(`/api/calls/capabilities?peer=${encodeURIComponent(peer)}`);
    // With undefined as the default, a 404 isn't a record below and ends as protocol 1, like a
    // reply that names any protocol but 2.
    const reply = await orWhenUnknown(read, undefined);
    return isRecord(reply) && reply.protocol === 2 ? 2 : 1;
  },

  /** The statistics of a call's sound and picture. */
  reportMedia(this: ServerClient, session: string, audio: unknown, video: unknown): Promise<unknown> {
    return this.request('/api/metrics/media', { session, audio, video });
  },

  async getCallRouting(this: ServerClient): Promise<CallRoutingPolicy> {
    return parseCallRoutingPolicy(await orWhenUnknown(this.request('/api/calls/routing'), RELAY_CALL_POLICY));
  },

  async iceServers(this: ServerClient): Promise<TurnServer[]> {
    // Stands before the cache, so that a mode in which relaying isn't allowed gets no credentials,
    // not even ones already kept.
    assertActionAllowed(this.mode, 'relay-content');
    // A function rather than a request already under way: cachedTurn calls it only when it has
    // nothing to give back.
    const read = () => this.request('/api/turn');
    const host = new URL(this.origin).hostname;
    return cachedTurn(this.turnKey, host, read, Date.now, serverTransportTurnHosts(this.origin));
  },

  async getVoicePolicy(this: ServerClient): Promise<VoicePolicy> {
    return parseVoicePolicy(await orWhenUnknown(this.request('/api/calls/voice-policy'), DEFAULT_VOICE_POLICY));
  },

  // No default here: a 404 is an error like any other, and connectionSpeed then stops before it
  // has sent test data.
  async getQualityAccess(this: ServerClient, signal?: AbortSignal): Promise<QualityAccess & { limits: QualityLimits }> {
    return parseQualityAccessSnapshot(await this.request('/api/account/quality-access', undefined, { signal }));
  },

  async getMediaPolicy(this: ServerClient, signal?: AbortSignal): Promise<MediaQualitySettings> {
    return parseMediaQualitySettings(await this.request('/api/media/policy', undefined, { signal }));
  },
};

/** An older server doesn't know the path: then what it always did holds. */
async function orWhenUnknown(read: Promise<unknown>, usual: unknown): Promise<unknown> {
  try {
    // The `await` is needed: a promise returned as it is would reject outside this `try`, and the
    // 404 would never be seen here.
    return await read;
  } catch (error) {
    if (error instanceof ServerRequestError && error.status === 404) return usual;
    throw error;
  }
}
