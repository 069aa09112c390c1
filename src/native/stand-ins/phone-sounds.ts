import { silencePlayback } from '@/basics/playback-claim';
import { type AudioPlayer, createAudioPlayer, prepareShortSounds } from '@/platform/audio-player';
import { incomingSound } from '@/platform/call-voices';
import { type RepeatedSound, repeatSound } from '@/platform/repeated-sound';
import { stopVibration, vibrate } from '@/platform/vibration';
import type { AndroidRuntime } from '../android-runtime';
import { callTone } from './call-tones';

const RINGTONE_SILENCE = 1800;
const VIBRATION = 600;
const VIBRATION_PERIOD = 2000;
/** As if held to the ear. */
const RECEIVER_VOLUME = 0.35;

type PhoneSounds = Pick<
  AndroidRuntime,
  'beginAudio' | 'endAudio' | 'outputs' | 'select' | 'ring' | 'stopRinging' | 'playAlert' | 'stopAlert'
>;

/**
 * Rings and plays alerts through the ordinary audio player, for a device that has one loudspeaker: the "receiver" is the
 * same one, turned down. `changed` is told of each other output, and when the device refuses to play a call.
 */
export function createPhoneSounds(changed: () => void): PhoneSounds {
  const kinds = incomingSound.canBeAtEar ? ['receiver', 'speaker'] : ['speaker'];
  const devices = kinds.map(kind => ({ id: kind, kind }));
  let sessions = 0;
  let selected = '';
  let ring: { sound: RepeatedSound; kind: string; preferred: string } | undefined;
  let vibration: ReturnType<typeof setInterval> | undefined;
  let alert: AudioPlayer | undefined;

  incomingSound.watch(changed);

  const outputs = () => ({
    supported: true,
    picker: false,
    selected,
    devices,
    ...(incomingSound.isRefused && { notice: 'Коснитесь экрана, чтобы слышать собеседника.' }),
  });

  function choose(id: string) {
    if (id === selected) return;
    selected = id;
    incomingSound.setAtEar(id === 'receiver');
    setRingVolume();
    changed();
  }

  function setRingVolume() {
    if (!ring) return;
    const isLoud = ring.kind === 'incoming' || (selected || ring.preferred) === 'speaker';
    ring.sound.setVolume(isLoud ? 1 : RECEIVER_VOLUME);
  }

  function silence() {
    ring?.sound.stop();
    ring = undefined;
    if (vibration === undefined) return;
    clearInterval(vibration);
    vibration = undefined;
    stopVibration();
  }

  function endAlert() {
    alert?.pause();
    alert?.release();
    alert = undefined;
  }

  async function playAlert(address: string): Promise<boolean> {
    endAlert();
    const player = createAudioPlayer(address);
    alert = player;
    player.watch(({ hasEnded }) => {
      if (hasEnded && alert === player) endAlert();
    });
    try {
      await prepareShortSounds('alert');
      await player.play();
    } catch {
      // The browser refused it, or another alert came.
      if (alert === player) endAlert();
    }
    return alert === player;
  }

  return {
    async beginAudio(preferred) {
      silencePlayback();
      if (sessions++ === 0) choose(kinds.includes(preferred) ? preferred : 'speaker');
      incomingSound.retry();
    },
    async endAudio() {
      if (sessions > 0 && --sessions === 0) choose('');
    },
    outputs: async () => outputs(),
    async select(id) {
      if (!kinds.includes(id)) {
        throw new Error('Аудиоустройство недоступно. Проверьте подключение наушников и повторите попытку.');
      }
      // Nothing would end the choice.
      if (sessions === 0) throw new Error('Дождитесь соединения со звуком собеседника.');
      choose(id);
      return outputs();
    },

    async ring(kind, ringtone, sound, vibrates, preferred) {
      silence();
      silencePlayback();
      if (sound) {
        const hearing = kind === 'incoming' ? 'ringing' : 'wanted';
        const start = (address: string, pause: number, failed?: () => void) => {
          ring = { sound: repeatSound(address, hearing, pause, failed), kind, preferred };
          setRingVolume();
        };
        const startTone = () => {
          const tone = callTone(kind);
          start(tone.address, tone.silence);
        };
        if (ringtone) start(ringtone, RINGTONE_SILENCE, startTone);
        else startTone();
      }
      if (vibrates) {
        vibrate(VIBRATION);
        vibration = setInterval(() => vibrate(VIBRATION), VIBRATION_PERIOD);
      }
    },
    stopRinging: async () => silence(),

    playAlert,
    stopAlert: async () => endAlert(),
  };
}
