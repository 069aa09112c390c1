import { createListeners } from '@/basics/listeners';
import { isApplePhone } from './apple-phone.web';
import type { IncomingSound } from './call-voices';

const TOUCHES = ['pointerup', 'keydown'] as const;
/** Nobody can hold a computer to the ear: a voice must be understood from where people sit. */
const AT_EAR_VOLUME = 0.6;

const players = new Set<HTMLAudioElement>();
const refused = new Set<HTMLAudioElement>();
const listeners = createListeners();
let volume = 1;

/** Runs `change`, then tells those who watch when it made a difference. */
function update(change: () => void): void {
  const before = refused.size > 0;
  change();
  const isRefused = refused.size > 0;
  if (isRefused === before) return;
  for (const touch of TOUCHES) {
    if (isRefused) window.addEventListener(touch, retry, true);
    else window.removeEventListener(touch, retry, true);
  }
  listeners.notify();
}

async function start(player: HTMLAudioElement): Promise<void> {
  try {
    await player.play();
    update(() => refused.delete(player));
  } catch (error) {
    const isRefusal = error instanceof DOMException && error.name === 'NotAllowedError';
    if (isRefusal && players.has(player)) update(() => refused.add(player));
  }
}

function retry(): void {
  for (const player of players) if (player.paused) void start(player);
}

export const incomingSound: IncomingSound = {
  play(stream) {
    const player = new Audio();
    player.srcObject = stream as MediaStream;
    player.volume = volume;
    players.add(player);
    void start(player);
    return () => {
      players.delete(player);
      player.pause();
      player.srcObject = null;
      update(() => refused.delete(player));
    };
  },
  setAtEar(isAtEar) {
    volume = isAtEar ? AT_EAR_VOLUME : 1;
    for (const player of players) player.volume = volume;
  },
  canBeAtEar: !isApplePhone(),
  get isRefused() {
    return refused.size > 0;
  },
  retry,
  watch: listener => listeners.add(listener),
};
