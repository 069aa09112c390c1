import { createListeners } from '@/basics/listeners';
import { hasSameMembers } from '@/basics/same-members';
import { type CallState, liveCall } from './call-state';

/** What two people do together, and whose call it shows by itself. */
export type TogetherCallView = {
  /** The profile and the envelope. */
  readonly key: string;
  readonly profile: string;
  readonly peer: string;
  /** The envelope is open. */
  readonly opened: boolean;
};

/** Holds the one screen that shows a call in place of the view of calls. */
export class TogetherCallPresentationStore {
  private token: object | undefined;
  private view: TogetherCallView | undefined;
  private readonly listeners = createListeners();
  readonly subscribe = this.listeners.add;
  readonly snapshot = (): TogetherCallView | undefined => this.view;

  /** `token` tells the screen from others. */
  set(token: object, view: TogetherCallView): void {
    if (token === this.token && hasSameMembers(view, this.view)) return;
    this.token = token;
    this.view = view;
    this.listeners.notify();
  }

  /** Only the screen that is shown can leave. */
  clear(token: object): void {
    if (token !== this.token) return;
    this.token = undefined;
    this.view = undefined;
    this.listeners.notify();
  }
}

export const togetherCallPresentation = new TogetherCallPresentationStore();

/** Whether that screen shows the call with `peer`. A call that was placed from an envelope belongs to that one alone. */
export function togetherOwnsCall(
  view: TogetherCallView | undefined,
  profile: string | undefined,
  peer: string,
  call: CallState,
): boolean {
  if (!view || view.profile !== profile || view.peer !== peer || !call.voice || !liveCall(call)) return false;
  const { togetherEnvelope } = call;
  if (!togetherEnvelope) return true;
  const { owner, id } = togetherEnvelope;
  return view.key === [profile, peer, owner === profile ? 'me' : 'peer', id].join(':');
}
