/*
 * Keeps a snapshot for each voice message asked about and at most one actor, which does the
 * loading and playing. A call reads the snapshot, then turns to the actor if its target is the
 * selected one. What the actor reports goes through `publish` into the map and on to the
 * listeners. Place, speed and error therefore outlive the actor that caused them.
 */
import { createListeners } from '@/basics/listeners';
import { hasSameMembers } from '@/basics/same-members';
import { within } from '@/basics/within';
import { voiceMediaIdentity } from '@/core/storage/cache/media-resource-keys';
import { emptyVoiceWaveform } from '@/model/letters/voice-waveform';
import {
  createConversationVoiceActor,
  type VoiceActor,
  type VoicePlaybackSnapshot,
  type VoicePlaybackTarget,
} from './voice-actor';

const RATES = [1, 1.5, 2];
const MOST_REMEMBERED = 256;

/** The speed after a press on the button that changes it. */
export function nextRate(rate: number): number {
  // Goes round: 1, 1.5, 2 and 1 again. A speed that isn't listed gives index -1 and so leads to 1.
  return RATES[(RATES.indexOf(rate) + 1) % RATES.length]!;
}

export type ConversationVoicePlayback = {
  /** The same object until something in it changes. */
  snapshot(target: VoicePlaybackTarget): VoicePlaybackSnapshot;
  watch(listener: () => void): () => void;
  /** Plays or pauses. What was heard before in the chat stops. */
  toggle(target: VoicePlaybackTarget): void;
  /** Also where the next playing begins. */
  seek(target: VoicePlaybackTarget, seconds: number): void;
  nextRate(target: VoicePlaybackTarget): void;
  clearError(target: VoicePlaybackTarget): void;
  /** Stops what may no longer be heard. */
  reconcile(): void;
  stop(): void;
};

/** The voice messages of one chat: at most one is heard, whichever of them are on the screen. */
export function createConversationVoicePlayback(
  isAllowed: (target: VoicePlaybackTarget) => boolean,
): ConversationVoicePlayback {
  const listeners = createListeners();
  const snapshots = new Map<string, VoicePlaybackSnapshot>();
  // Empty when no actor is at work. The key is kept to recognise the message in a later, different
  // target object.
  let selected: { key: string; target: VoicePlaybackTarget; actor: VoiceActor } | undefined;

  const keyOf = ({ peerKey, message }: VoicePlaybackTarget) => `${peerKey} ${voiceMediaIdentity(message)}`;

  function snapshot(target: VoicePlaybackTarget): VoicePlaybackSnapshot {
    const key = keyOf(target);
    // A first question stores its silent snapshot, so the next one gets the same object.
    // `useSyncExternalStore` relies on that: a fresh object on each read would make it render
    // without end.
    const known = snapshots.get(key) ?? silent(target);
    // Those on the screen are asked for with every change, and so are never the oldest.
    snapshots.delete(key);
    snapshots.set(key, known);
    // A map lists its keys in the order they were added, so the 257th entry pushes out the one
    // asked for longest ago, passing over the selected one. A message forgotten this way starts
    // from 0 at normal speed.
    if (snapshots.size > MOST_REMEMBERED) snapshots.delete([...snapshots.keys()].find(old => old !== selected?.key)!);
    return known;
  }

  function publish(target: VoicePlaybackTarget, news: Partial<VoicePlaybackSnapshot>): void {
    const before = snapshot(target);
    const after = { ...before, ...news };
    // News that change nothing keep the old object and wake nobody.
    if (hasSameMembers(before, after)) return;
    snapshots.set(keyOf(target), after);
    listeners.notify();
  }

  function actorOf(target: VoicePlaybackTarget): VoiceActor | undefined {
    return selected?.key === keyOf(target) ? selected.actor : undefined;
  }

  function select(target: VoicePlaybackTarget): VoiceActor {
    // The former actor stops before the new one exists, so two messages never sound together.
    selected?.actor.stop();
    const actor = createConversationVoiceActor(
      target,
      snapshot(target),
      news => publish(target, news),
      () => {
        // An actor that finishes late must not clear the one selected after it.
        if (selected?.actor === actor) selected = undefined;
      },
    );
    selected = { key: keyOf(target), target, actor };
    return actor;
  }

  return {
    snapshot,
    watch: listeners.add,
    toggle(target) {
      if (!isAllowed(target)) return;
      // A tap while pending calls the playing off. Otherwise 4 of 10 seconds goes on from 4, while
      // an ended message, or one moved to 10 of 10, begins at 0.
      const { playing, pending, ended, position, duration } = snapshot(target);
      const actor = actorOf(target) ?? select(target);
      if (pending) actor.stop();
      else if (playing) actor.pause();
      else void actor.play(ended || position >= duration ? 0 : position);
    },
    seek(target, seconds) {
      if (!isAllowed(target) || !Number.isFinite(seconds)) return;
      // With ten seconds, 12 becomes 10 and -1 becomes 0.
      const position = within(seconds, 0, snapshot(target).duration);
      // Comes before the actor and without needing one: a silent message remembers the place for
      // its next playing.
      publish(target, { position, ended: false });
      void actorOf(target)?.seek(position);
    },
    nextRate(target) {
      if (!isAllowed(target)) return;
      const rate = nextRate(snapshot(target).rate);
      publish(target, { rate });
      actorOf(target)?.setRate(rate);
    },
    clearError: target => publish(target, { error: '' }),
    reconcile() {
      if (selected && !isAllowed(selected.target)) selected.actor.stop();
    },
    // Needs no `this`, so it can be handed over by itself as the cleanup of an effect.
    stop: () => selected?.actor.stop(),
  };
}

/**
 * Turns milliseconds into seconds: 10_000 gives 10. A message without a voice gets a duration of
 * 0.
 */
function silent({ message }: VoicePlaybackTarget): VoicePlaybackSnapshot {
  return {
    playing: false,
    pending: false,
    position: 0,
    duration: (message.voice?.duration ?? 0) / 1000,
    rate: 1,
    ended: false,
    error: '',
    waveform: emptyVoiceWaveform(),
  };
}
