import type { UntoldEnd } from '@/calls/state/call-log-entry';
import type { CallState } from '@/calls/state/call-state';
import type { PeerPacket, SealedBox } from '@/core/crypto/sealed-packets';
import type { SessionDescription } from '@/model/calls/session-description';
import type { SocialLetter } from '@/model/letters/social-letter';
import type { ChatMessage } from '@/model/messages/message-records';
import type { MediaV2Runtime } from '../../media/runtime/native-runtime';

/** What a chat tells its owner, and asks of it. */
export type ConversationHooks = {
  /** Resolves once the chat may ask the server for anything. Fails as a request does without a network. */
  mayAsk(): Promise<void>;
  /** The messages to show, after every change of the list. */
  messages(messages: readonly ChatMessage[]): void;
  status(text: string): void;
  /** A failure of work that nobody awaits. */
  error(text: string): void;
  call(state: CallState): void;
  offer(offer?: SessionDescription): void;
  audioBlocked(isBlocked: boolean): void;
  missed(session: string, time: number, video?: boolean): void;
  /** The peer couldn't be told how this call has ended. */
  untold(session: string, end: UntoldEnd): void;
  /** Takes an incoming call for this device. */
  reserveIncoming(offer: SessionDescription): Promise<'ok' | 'busy' | 'elsewhere'>;
  socialReceived(letter: SocialLetter): void;
  /** Whether texts that come in are read at once: their chat is on screen. */
  canReadIncomingText(): boolean;
  /** False holds messages back; signals still pass. */
  canReceiveMessage(): boolean;
  /** An envelope has been dealt with; awaited before the server hears of it. */
  processed(id: string): Promise<void> | void;
  mediaSeal(packet: PeerPacket, signal?: AbortSignal): Promise<SealedBox>;
  mediaOpen(envelope: SealedBox, signal?: AbortSignal): Promise<PeerPacket>;
  /** Nothing on a device that can't stream video. */
  mediaV2(): MediaV2Runtime | undefined;
};
