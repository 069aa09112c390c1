import { vi } from 'vitest';
import { createListeners } from '@/basics/listeners';
import type { PeerSession, PeerSessionOptions } from '@/calls/session/peer-session';
import { OPUS_FORMAT, type SessionDescription } from '@/model/calls/session-description';
import { provideCallSessions } from './call-session';

const SOUND = ['v=0', 'm=audio 9 UDP/TLS/RTP/SAVPF 111', 'a=rtpmap:111 opus/48000/2'];
const PICTURE = ['m=video 9 UDP/TLS/RTP/SAVPF 96', 'a=sendrecv'];

/** The quality that the user has chosen. */
export const chosen = { voice: { mode: 'auto' as const, ceiling: 24 }, changes: createListeners() };

export type RecordedSession = ReturnType<typeof record>;

/**
 * Lets the app hold calls whose connections only note what is asked of them. Gives them in the order of their opening;
 * `prepare` sees each one first.
 */
export function recordSessions(prepare: (session: RecordedSession) => void = () => {}): RecordedSession[] {
  const opened: RecordedSession[] = [];
  provideCallSessions({
    open(options) {
      const session = record(options);
      prepare(session);
      opened.push(session);
      return session;
    },
    quality: {
      loadVoiceQuality: async () => 'auto',
      effectiveVoiceSelection: () => ({ ...chosen.voice }),
      watchVoiceQuality: changed => chosen.changes.add(changed),
      loadVideoQuality: async () => {},
      videoQuality: () => 'auto',
      videoQualityLimit: () => 250_000,
      watchVideoQuality: () => () => {},
    },
  });
  return opened;
}

export function describe(type: 'offer' | 'answer', session: string, video = false): SessionDescription {
  const sdp = [...SOUND, ...(video ? PICTURE : []), ''].join('\r\n');
  return { type, sdp, session, voice: true, ...(video && { video }), audioFormat: OPUS_FORMAT, callRouting: 'relay' };
}

function record({ callbacks }: PeerSessionOptions) {
  return {
    callbacks,
    offer: vi.fn<PeerSession['offer']>(async (session, _voice, video) => describe('offer', session, video)),
    accept: vi.fn<PeerSession['accept']>(async ({ session, video }) => describe('answer', session, video)),
    applyAnswer: vi.fn<PeerSession['applyAnswer']>(async () => {}),
    receiveIce: vi.fn<PeerSession['receiveIce']>(async () => {}),
    mute: vi.fn(),
    recoverMicrophone: vi.fn(async () => {}),
    resumeAudio: vi.fn(async () => {}),
    audioOutputs: vi.fn(async () => ({ supported: true, selected: 'receiver', devices: [] })),
    selectAudioOutput: vi.fn(async (selected: string) => ({ supported: true, selected, devices: [] })),
    setQuality: vi.fn(),
    setVideoQuality: vi.fn(),
    setTogetherCallAdaptation: vi.fn(),
    setCameraEnabled: vi.fn(async () => {}),
    switchCamera: vi.fn(async () => {}),
    videoStreams: () => ({}),
    close: vi.fn(),
  };
}
