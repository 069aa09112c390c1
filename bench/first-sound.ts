import { openPeerSession } from '@/calls/session/open-peer-session';
import type { PeerSessionCallbacks } from '@/calls/session/peer-session';
import type { IceSignal } from '@/model/calls/ice-signal';
import { incomingSound } from '@/platform/call-voices';

const RELAY = { urls: ['turn:127.0.0.1:9'], username: 'nobody', credential: 'nothing' };
/** What one side tells the other takes so long, whichever way they connect. */
const SIGNAL_MS = 40;

/** A call that is offered already. Both of its sides are on this page. */
type OfferedCall = {
  /** Resolves with what the callee hears of the caller. */
  accept(): Promise<MediaStream>;
  end(): void;
};

export const ways: Readonly<Record<'browser' | 'app', () => Promise<OfferedCall>>> = {
  async browser() {
    const [caller, callee] = [new RTCPeerConnection(), new RTCPeerConnection()];
    const microphones: MediaStream[] = [];
    const speak = async (connection: RTCPeerConnection) => {
      const voice = await navigator.mediaDevices.getUserMedia({ audio: true });
      microphones.push(voice);
      connection.addTrack(voice.getTracks()[0]!, voice);
    };
    const player = new Audio();
    await speak(caller);
    const offer = await caller.createOffer();
    const takeCallers = passCandidates(caller, callee);
    const takeCallees = passCandidates(callee, caller);
    await caller.setLocalDescription(offer);
    return {
      async accept() {
        const heard = Promise.withResolvers<MediaStream>();
        callee.addEventListener('track', ({ track }) => {
          const stream = new MediaStream([track]);
          player.srcObject = stream;
          void player.play();
          heard.resolve(stream);
        });
        await callee.setRemoteDescription(offer);
        takeCallers();
        await speak(callee);
        const answer = await callee.createAnswer();
        await callee.setLocalDescription(answer);
        await pause(SIGNAL_MS);
        await caller.setRemoteDescription(answer);
        takeCallees();
        return heard.promise;
      },
      end() {
        player.pause();
        for (const microphone of microphones) microphone.getTracks()[0]!.stop();
        caller.close();
        callee.close();
      },
    };
  },

  async app() {
    const open = (pass: (signal: IceSignal) => Promise<void>) =>
      openPeerSession({
        mode: 'vps-relay',
        iceServers: [RELAY],
        qualityMode: 'auto',
        routing: 'direct-preferred',
        callbacks: new Proxy({ ice: pass } as PeerSessionCallbacks, {
          get: (own, name: keyof PeerSessionCallbacks) => own[name] ?? (() => {}),
        }),
      });
    const caller = open(async signal => {
      await pause(SIGNAL_MS);
      await callee.receiveIce(signal);
    });
    const callee = open(async signal => {
      await pause(SIGNAL_MS);
      await caller.receiveIce(signal);
    });
    const offer = await caller.offer('a'.repeat(32), true, false, true);
    return {
      async accept() {
        const heard = Promise.withResolvers<MediaStream>();
        const { play } = incomingSound;
        incomingSound.play = stream => {
          incomingSound.play = play;
          heard.resolve(stream as MediaStream);
          return play(stream);
        };
        const answer = await callee.accept(offer);
        await pause(SIGNAL_MS);
        await caller.applyAnswer(answer);
        return heard.promise;
      },
      end() {
        caller.close();
        callee.close();
      },
    };
  },
};

/** Milliseconds from the moment in which a call is accepted until its caller is heard. */
export async function timeToFirstSound(offerCall: () => Promise<OfferedCall>): Promise<number> {
  const call = await offerCall();
  const start = performance.now();
  await untilLoud(await call.accept());
  const time = performance.now() - start;
  call.end();
  return time;
}

/** Hands the candidates on, from the moment in which the function given back is called. */
function passCandidates(from: RTCPeerConnection, to: RTCPeerConnection): () => void {
  const ready = Promise.withResolvers<void>();
  from.addEventListener('icecandidate', async ({ candidate }) => {
    await Promise.all([ready.promise, pause(SIGNAL_MS)]);
    if (candidate) await to.addIceCandidate(candidate);
  });
  return ready.resolve;
}

let context: AudioContext | undefined;

async function untilLoud(stream: MediaStream): Promise<void> {
  context ??= new AudioContext();
  const meter = context.createAnalyser();
  const source = context.createMediaStreamSource(stream);
  source.connect(meter);
  const samples = new Float32Array(meter.fftSize);
  do {
    await pause(2);
    meter.getFloatTimeDomainData(samples);
  } while (!samples.some(sample => Math.abs(sample) > 0.05));
  source.disconnect();
}

const pause = (milliseconds: number) => new Promise<void>(resolve => setTimeout(resolve, milliseconds));
