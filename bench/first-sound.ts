import { getMicrophone } from '@/calls/devices/capture';
import { createPeer, relayConfiguration } from '@/calls/devices/peer-configuration';
import { attachAudio } from '@/calls/devices/remote-audio';
import { opusDescription } from '@/calls/session/sdp-profile';
import { streamForTrack, type TrackStream } from '@/platform/media-stream';
import type { PeerConnection } from '@/platform/peer-connection';

type Way = {
  connect(): PeerConnection;
  openMicrophone(): Promise<TrackStream>;
  describe(type: 'offer' | 'answer', sdp: string): { type: 'offer' | 'answer'; sdp: string };
  /** Gives back the function that ends it. */
  play(stream: TrackStream, captureReady: Promise<unknown>): () => void;
};

const RELAY = { urls: ['turn:127.0.0.1:9'], username: 'nobody', credential: 'nothing' };

export const ways: Readonly<Record<'browser' | 'app', Way>> = {
  browser: {
    connect: () => new RTCPeerConnection(),
    openMicrophone: () => navigator.mediaDevices.getUserMedia({ audio: true }),
    describe: (type, sdp) => ({ type, sdp }),
    play(stream) {
      const player = new Audio();
      player.srcObject = stream as MediaStream;
      void player.play();
      return () => player.pause();
    },
  },
  app: {
    connect: () => createPeer(relayConfiguration('vps-relay', [RELAY], 'direct-preferred')),
    openMicrophone: () => getMicrophone(),
    describe: (type, sdp) => opusDescription({ type, sdp }),
    play: (stream, captureReady) => attachAudio(stream, { captureReady, blocked: () => {} }).close,
  },
};

/** Milliseconds from the moment in which a call is accepted until its caller is heard. Both sides are on this page. */
export async function timeToFirstSound({ connect, openMicrophone, describe, play }: Way): Promise<number> {
  const [caller, callee] = [connect(), connect()];
  const voice = await openMicrophone();
  caller.addTrack(voice.getTracks()[0]!, voice);
  const offer = describe('offer', (await caller.createOffer()).sdp!);
  // Candidates travel as they are found.
  const taken = pass(caller, callee);
  const answered = pass(callee, caller);
  await caller.setLocalDescription(offer);

  const start = performance.now();
  const opening = Promise.withResolvers<unknown>();
  const heard = new Promise<() => void>(resolve => {
    callee.addEventListener('track', ({ track }) => {
      const stream = streamForTrack(track!);
      const silence = play(stream, opening.promise);
      void untilLoud(stream as MediaStream).then(() => resolve(silence));
    });
  });
  await callee.setRemoteDescription(offer);
  taken();
  const reply = await openMicrophone();
  opening.resolve(undefined);
  callee.addTrack(reply.getTracks()[0]!, reply);
  const answer = describe('answer', (await callee.createAnswer()).sdp!);
  await callee.setLocalDescription(answer);
  await caller.setRemoteDescription(answer);
  answered();
  const silence = await heard;
  const time = performance.now() - start;

  silence();
  for (const stream of [voice, reply]) stream.getTracks()[0]!.stop();
  caller.close();
  callee.close();
  return time;
}

/** Hands the candidates on, from the moment in which the function given back is called. */
function pass(from: PeerConnection, to: PeerConnection): () => void {
  const ready = Promise.withResolvers<void>();
  from.addEventListener('icecandidate', ({ candidate }) => {
    if (candidate) void ready.promise.then(() => to.addIceCandidate(candidate));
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
    await new Promise(resolve => setTimeout(resolve, 2));
    meter.getFloatTimeDomainData(samples);
  } while (!samples.some(sample => Math.abs(sample) > 0.05));
  source.disconnect();
}
