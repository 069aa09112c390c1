import { createSerialQueue } from '@/basics/serial-queue';
import { type IceSignal, iceUfrag, parseIceSignal, withoutOwnAddress } from '@/model/calls/ice-signal';
import type { IceServer, LocalCandidate } from '@/platform/peer-connection';
import type { CallConnection } from '../devices/peer-configuration';
import { sentSdp } from './sent-sdp';
import { SignalOutbox } from './signal-outbox';

const MOST_CANDIDATES = 128;
/** So far ahead of the own generation may that of a signal be. */
const GENERATIONS_AHEAD = 3;
const MOST_ATTEMPTS = 3;

const RECOVERY_MS = 35_000;
const AFTER_DISCONNECTED_MS = 1500;
const AFTER_NETWORK_CHANGE_MS = 300;
const NEXT_ATTEMPT_MS = 10_000;
const AFTER_FAILED_STEP_MS = 1000;

export type Description = { type: 'offer' | 'answer'; sdp: string };
type CandidateSignal = Extract<IceSignal, { kind: 'candidate' }>;

export type IceFlowHooks = {
  /** Fails when the signal could not be sent. */
  send(signal: IceSignal): Promise<void>;
  /** Fresh access to the relays. */
  refresh(): Promise<IceServer[]>;
  /** Keeps the own candidates back until `releaseCandidates`. */
  holdCandidates: boolean;
  /** The description to apply. Fails when this call can't have it. */
  description(type: Description['type'], sdp: string, isRemote?: boolean): Description;
  /** The connection is being restored, or is up. */
  status(isRecovering: boolean): void;
  /** It could not be restored. The flow has closed by then. */
  failed(): void;
};

/**
 * Tells the contact how this device can be reached, as soon as each way is found, and restores a connection that is lost.
 * Each attempt to restore it is a generation of its own, in which candidates are counted anew. Only the caller begins one.
 */
export class IceFlow {
  private isClosed = false;
  private generation = 0;
  /** Of the next own candidate. */
  private sequence = 0;
  /** The name of the path that the current generation replaces. What is still found for it belongs to no generation. */
  private replaced: string | undefined;
  /** Whose description is applied; none yet at -1. */
  private remoteGeneration = -1;
  /** The number of the contact's candidate that is to be applied next. */
  private nextCandidate = 0;
  /** The contact's candidates that can't be applied yet, by generation and number. */
  private readonly pending = new Map<number, Map<number, CandidateSignal>>();
  private isReady = false;
  private isEstablished = false;
  private isRecovering = false;
  private attempts = 0;
  private held: (LocalCandidate | null)[] | undefined;
  private retry: ReturnType<typeof setTimeout> | undefined;
  private deadline: ReturnType<typeof setTimeout> | undefined;
  private readonly outbox: SignalOutbox;
  private readonly steps = createSerialQueue();

  constructor(
    private readonly connection: CallConnection,
    private readonly session: string,
    private readonly isCaller: boolean,
    private readonly hooks: IceFlowHooks,
  ) {
    if (hooks.holdCandidates) this.held = [];
    this.outbox = new SignalOutbox({
      send: hooks.send,
      insists: () => this.isEstablished,
      failed: () => this.fail(),
    });
    connection.addEventListener('icecandidate', this.found);
    connection.addEventListener('connectionstatechange', this.evaluate);
  }

  releaseCandidates(): void {
    const { held = [] } = this;
    this.held = undefined;
    for (const candidate of held) this.emit(candidate);
  }

  /** The first description of the contact is in place. */
  remoteReady(): Promise<void> {
    return this.step(async () => {
      this.isReady = true;
      await this.follow(this.generation);
      this.evaluate();
    });
  }

  /** Takes a signal of the contact. Fails when it isn't one, or could not be applied. */
  async receive(value: unknown): Promise<void> {
    const signal = parseIceSignal(value, true);
    await this.step(async () => {
      const ahead = signal.generation - this.generation;
      if (signal.session !== this.session || ahead < 0 || ahead > GENERATIONS_AHEAD) return;
      if (signal.kind === 'candidate') await this.receiveCandidate(signal);
      else if (signal.kind === 'restart-offer') await this.answerRestart(signal.generation, signal.sdp);
      else if (signal.kind === 'restart-answer') await this.finishRestart(signal.generation, signal.sdp);
      else if (this.isCaller && ahead === 0) this.schedule(0);
    });
  }

  networkChanged(): void {
    if (this.isEstablished) this.schedule(AFTER_NETWORK_CHANGE_MS);
  }

  close(): void {
    this.isClosed = true;
    clearTimeout(this.retry);
    clearTimeout(this.deadline);
    this.connection.removeEventListener('icecandidate', this.found);
    this.connection.removeEventListener('connectionstatechange', this.evaluate);
    this.outbox.close();
    this.pending.clear();
    this.held = undefined;
  }

  private fail(): void {
    if (this.isClosed) return;
    this.close();
    this.hooks.failed();
  }

  /** One after the other, until the flow closes. */
  private step(run: () => Promise<void>): Promise<void> {
    return this.steps.run('', async () => {
      if (!this.isClosed) await run();
    });
  }

  // The own candidates

  private readonly found = ({ candidate }: { candidate: LocalCandidate | null }): void => {
    if (!this.held) this.emit(candidate);
    else if (this.held.length === MOST_CANDIDATES) this.fail();
    else this.held.push(candidate);
  };

  private emit(found: LocalCandidate | null): void {
    if (this.isClosed) return;
    const { connection, session, generation } = this;
    const ufrag = ownUfrag(connection);
    if (!ufrag || ufrag === this.replaced) return;
    const line = found?.candidate;
    if (line) {
      const isDirect = !/ typ relay( |$)/.test(line);
      if (isDirect && connection.getConfiguration().iceTransportPolicy !== 'all') return;
      const name = found.usernameFragment ?? / ufrag (\S+)/.exec(line)?.[1];
      if (name && name !== ufrag) return;
    } else if (connection.iceGatheringState !== 'complete') {
      return;
    }
    if (this.sequence === MOST_CANDIDATES) {
      this.fail();
      return;
    }
    const candidate = line
      ? {
          candidate: withoutOwnAddress(line),
          sdpMid: found.sdpMid ?? null,
          sdpMLineIndex: found.sdpMLineIndex ?? null,
          usernameFragment: ufrag,
        }
      : null;
    this.outbox.add({ session, generation, kind: 'candidate', sequence: this.sequence++, ufrag, candidate });
  }

  // The contact's candidates

  private async receiveCandidate(signal: CandidateSignal): Promise<void> {
    const { generation, sequence } = signal;
    if (generation === this.remoteGeneration && sequence < this.nextCandidate) return;
    const known = this.pending.get(generation) ?? new Map<number, CandidateSignal>();
    this.pending.set(generation, known);
    if (!known.has(sequence)) known.set(sequence, signal);
    if (generation === this.remoteGeneration) await this.applyCandidates();
  }

  /** The contact's description of `generation` is applied: its candidates are next. */
  private async follow(generation: number): Promise<void> {
    this.remoteGeneration = generation;
    this.nextCandidate = 0;
    await this.applyCandidates();
  }

  private async applyCandidates(): Promise<void> {
    const { connection } = this;
    const known = this.pending.get(this.remoteGeneration);
    const ufrag = iceUfrag(connection.remoteDescription?.sdp ?? '');
    for (let next = known?.get(this.nextCandidate); next && !this.isClosed; next = known?.get(this.nextCandidate)) {
      known!.delete(next.sequence);
      if (next.ufrag !== ufrag) return;
      this.nextCandidate++;
      // One way that this device can't go doesn't close the others.
      await connection.addIceCandidate(next.candidate).catch(() => {});
    }
  }

  // Restoring

  private readonly evaluate = (): void => {
    if (this.isClosed) return;
    const { connectionState } = this.connection;
    if (connectionState === 'connected') {
      this.isEstablished = true;
      if (this.remoteGeneration === this.generation) this.finishRecovery();
    }
    if (connectionState === 'failed') this.schedule(0);
    if (connectionState === 'disconnected') this.schedule(AFTER_DISCONNECTED_MS);
  };

  private beginRecovery(): void {
    if (this.isRecovering) return;
    this.isRecovering = true;
    this.deadline = setTimeout(() => {
      // The two may still hear each other: only the server, which carries the signals, is away.
      if (this.connection.connectionState === 'connected') this.finishRecovery();
      else this.fail();
    }, RECOVERY_MS);
    this.hooks.status(true);
  }

  private finishRecovery(): void {
    this.isRecovering = false;
    this.attempts = 0;
    clearTimeout(this.deadline);
    clearTimeout(this.retry);
    this.retry = undefined;
    this.hooks.status(false);
  }

  /** An attempt that is planned already stays where it is. */
  private schedule(delay: number): void {
    if (this.isClosed || !this.isReady || this.retry !== undefined) return;
    this.retry = setTimeout(() => {
      this.retry = undefined;
      this.step(() => this.restart()).catch(() => this.schedule(AFTER_FAILED_STEP_MS));
    }, delay);
  }

  private async restart(): Promise<void> {
    this.beginRecovery();
    if (this.attempts === MOST_ATTEMPTS) return;
    if (this.isCaller) await this.offerRestart();
    else this.askForRestart();
    this.schedule(NEXT_ATTEMPT_MS);
  }

  private askForRestart(): void {
    const { session, generation } = this;
    this.attempts++;
    this.outbox.add({ session, generation, kind: 'restart-request' });
  }

  private async offerRestart(): Promise<void> {
    const { connection, session, hooks } = this;
    // Without a network this fails, and the attempt doesn't count.
    await this.renewRelays();
    if (this.isClosed) return;
    this.attempts++;
    if (connection.signalingState === 'have-local-offer') {
      await connection.setLocalDescription({ type: 'rollback', sdp: '' });
    }
    this.beginGeneration(this.generation + 1);
    const { sdp = '' } = await connection.createOffer({ iceRestart: true });
    await connection.setLocalDescription(hooks.description('offer', sdp));
    if (this.isClosed) return;
    this.outbox.add({ session, generation: this.generation, kind: 'restart-offer', sdp: sentSdp(connection) });
  }

  private async answerRestart(generation: number, sdp: string): Promise<void> {
    if (this.isCaller || !this.isReady || generation === this.generation) return;
    const { connection, session, hooks } = this;
    const offer = hooks.description('offer', sdp, true);
    await this.renewRelays();
    if (this.isClosed) return;
    this.beginRecovery();
    this.beginGeneration(generation);
    await connection.setRemoteDescription(offer);
    if (this.isClosed) return;
    await this.follow(generation);
    const answer = await connection.createAnswer();
    await connection.setLocalDescription(hooks.description('answer', answer.sdp ?? ''));
    if (this.isClosed) return;
    this.outbox.add({ session, generation, kind: 'restart-answer', sdp: sentSdp(connection) });
    this.evaluate();
  }

  private async finishRestart(generation: number, sdp: string): Promise<void> {
    const { connection, hooks } = this;
    if (!this.isCaller || generation !== this.generation || connection.signalingState !== 'have-local-offer') return;
    await connection.setRemoteDescription(hooks.description('answer', sdp, true));
    if (this.isClosed) return;
    await this.follow(generation);
    this.evaluate();
  }

  private async renewRelays(): Promise<void> {
    const iceServers = await this.hooks.refresh();
    const { connection } = this;
    if (!this.isClosed) connection.setConfiguration({ ...connection.getConfiguration(), iceServers });
  }

  private beginGeneration(generation: number): void {
    this.replaced = ownUfrag(this.connection);
    this.generation = generation;
    this.sequence = 0;
    for (const known of this.pending.keys()) if (known < generation) this.pending.delete(known);
  }
}

function ownUfrag({ localDescription }: CallConnection): string {
  return iceUfrag(localDescription?.sdp ?? '');
}
