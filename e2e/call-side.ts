import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { getCamera, getMicrophone } from '@/calls/devices/capture';
import { type CallConnection, createPeer, relayConfiguration } from '@/calls/devices/peer-configuration';
import { attachAudio } from '@/calls/devices/remote-audio';
import { MAX_CALL_VIDEO_BITRATE, opusDescription, videoDescription } from '@/calls/session/sdp-profile';
import { type CameraFacing, streamForTrack, type TrackStream } from '@/platform/media-stream';
import type { MediaSender } from '@/platform/peer-connection';
import { StreamView } from '@/platform/stream-view';

export { attachAudio };

/** Nobody answers there: within one machine the two find each other without it. */
const RELAY = { urls: ['turn:127.0.0.1:9'], username: 'nobody', credential: 'nothing' };

/** One side of a call, in the page of a test: the devices and the connection, without the engine that will drive them. */
export class CallSide {
  readonly connection: CallConnection = createPeer(relayConfiguration('vps-relay', [RELAY], 'direct-preferred'));
  microphone: TrackStream | undefined;
  camera: TrackStream | undefined;
  private remoteSound: TrackStream | undefined;
  private videoSender: MediaSender | undefined;
  private captured = () => {};
  private readonly captureReady = new Promise<void>(resolve => {
    this.captured = resolve;
  });

  constructor() {
    this.connection.addEventListener('track', ({ track }) => {
      const stream = streamForTrack(track!);
      if (track!.kind === 'video') return show(stream);
      this.remoteSound = stream;
      attachAudio(stream, { captureReady: this.captureReady, blocked: () => {} });
    });
  }

  async capture(): Promise<void> {
    this.microphone = await getMicrophone();
    this.connection.addTrack(this.microphone.getTracks()[0]!, this.microphone);
    this.captured();
    this.camera = await getCamera();
    this.videoSender = this.connection.addTrack(this.camera.getTracks()[0]!, this.camera);
  }

  mute(isMuted: boolean): void {
    this.microphone!.getTracks()[0]!.enabled = !isMuted;
  }

  async setCamera(facing: CameraFacing | undefined): Promise<void> {
    this.camera!.getTracks()[0]!.stop();
    if (facing) this.camera = await getCamera(facing);
    await this.videoSender!.replaceTrack(facing ? this.camera!.getTracks()[0]! : null);
  }

  async offer(iceRestart = false): Promise<string> {
    return this.describe('offer', (await this.connection.createOffer({ iceRestart })).sdp);
  }

  async answer(offer: string): Promise<string> {
    await this.connection.setRemoteDescription({ type: 'offer', sdp: offer });
    if (!this.microphone) await this.capture();
    return this.describe('answer', (await this.connection.createAnswer()).sdp);
  }

  accept(answer: string): Promise<void> {
    return this.connection.setRemoteDescription({ type: 'answer', sdp: answer });
  }

  /** Whether the other side makes a sound within a second. */
  async hears(): Promise<boolean> {
    const context = new AudioContext();
    const meter = context.createAnalyser();
    context.createMediaStreamSource(this.remoteSound as MediaStream).connect(meter);
    const samples = new Float32Array(meter.fftSize);
    let isLoud = false;
    for (const end = performance.now() + 1000; !isLoud && performance.now() < end; await pause(20)) {
      meter.getFloatTimeDomainData(samples);
      isLoud = samples.some(sample => Math.abs(sample) > 0.1);
    }
    await context.close();
    return isLoud;
  }

  private async describe(type: 'offer' | 'answer', sdp: string | undefined): Promise<string> {
    const description = videoDescription(opusDescription({ type, sdp }), MAX_CALL_VIDEO_BITRATE);
    const found = new Promise<void>(resolve => {
      this.connection.addEventListener('icecandidate', ({ candidate }) => {
        if (candidate?.candidate.includes(' udp ')) resolve();
      });
    });
    await this.connection.setLocalDescription(description);
    await found;
    return this.connection.localDescription!.sdp;
  }
}

/** Whether the picture on the page changes within half a second. */
export async function seesMovement(): Promise<boolean> {
  const before = pixels();
  await pause(500);
  const after = pixels();
  return before.some((value, place) => Math.abs(value - after[place]!) > 50);
}

function pixels(): Uint8ClampedArray {
  const canvas = new OffscreenCanvas(160, 120).getContext('2d')!;
  canvas.drawImage(document.querySelector('video')!, 0, 0, 160, 120);
  return canvas.getImageData(0, 0, 160, 120).data;
}

function show(stream: TrackStream): void {
  const place = document.body.appendChild(document.createElement('div'));
  createRoot(place).render(createElement(StreamView, { stream, style: { width: 320, height: 240 } }));
}

const pause = (milliseconds: number) => new Promise(resolve => setTimeout(resolve, milliseconds));
