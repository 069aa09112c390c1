/*
 * Turns the hub's state into sounds by comparison. Each run finds the dialog whose call counts,
 * derives one key for ringing and one for a live writing request, and acts on a key only when it
 * differs from the previous run. Both keys live in the closure, so a hub needs one lasting
 * function, not a new one per change.
 */
import { busyCall, type CallState } from '@/calls/state/call-state';
import { type CallTone, messengerSounds } from '../../messenger-sounds';
import type { Dialog } from './dialog';
import type { Messenger } from './messenger';

const tones: { readonly [phase in CallState['phase']]?: CallTone } = {
  incoming: 'incoming',
  ringing: 'outgoing',
  connecting: 'connecting',
};

/** Rings and plays for the hub's current call. To be called after every change of the hub: it acts on what is new. */
export function createCallSounds(hub: Messenger): () => void {
  let rung = '';
  let announced = '';
  return () => {
    const dialog = ringingDialog(hub);
    const call = dialog?.call;
    const tone = call ? toneOf(call) : '';
    const contactSound = () => dialog?.contact.notificationSound;
    // Session 3 coming in without video and with the contact's sound off gives
    // 'incoming:3::false'. An empty key means silence.
    const ring = call && tone ? [tone, call.session, call.video, tone === 'incoming' && contactSound()].join(':') : '';
    if (ring !== rung) {
      rung = ring;
      const isWatched = call?.video || call?.togetherEnvelope;
      messengerSounds().ring(
        tone,
        tone === 'incoming' ? contactSound : () => undefined,
        isWatched ? 'speaker' : 'receiver',
      );
    }
    // A request to write to each other live comes like a message.
    const request = call?.phase === 'incoming' && !call.voice ? call.session : '';
    if (request !== announced) {
      announced = request;
      if (request) messengerSounds().message('message', contactSound);
    }
    messengerSounds().stopMuted();
  };
}

function ringingDialog({ calls: { active, busyFeedback }, dialogs }: Messenger): Dialog | undefined {
  if (active !== undefined) return dialogs.get(active);
  const dialog = busyFeedback && dialogs.get(busyFeedback.peer);
  // Busy feedback counts only while the dialog still holds that same session.
  return dialog?.call.session === busyFeedback?.session ? dialog : undefined;
}

function toneOf(call: CallState): CallTone | '' {
  if (!call.voice) return '';
  return busyCall(call) ? 'busy' : (tones[call.phase] ?? '');
}
