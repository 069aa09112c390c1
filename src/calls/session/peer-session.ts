import type { IceSignal } from '@/model/calls/ice-signal';
import type { SessionDescription } from '@/model/calls/session-description';
import type { TogetherEnvelopeRef } from '@/model/messages/message-records';
import type { CallAudioOutputs } from '@/native/android-runtime';
import type { TurnServer } from '@/net/api/records/relay-credentials';
import type { CameraFacing, TrackStream } from '@/platform/media-stream';
import type { CallRouting } from '../devices/peer-configuration';
import type { CallState, CameraState, MicrophoneState } from '../state/call-state';

export type VoiceQualityMode = 'excellent' | 'very-good' | 'good' | 'balanced' | 'auto';
export type VideoQualityMode = 'auto' | 'economy' | 'standard';

/** What the connection of a call tells of itself. */
export type PeerSessionCallbacks = {
  /** Sends a signal to the peer. After a failure it is tried again. */
  ice(signal: IceSignal): Promise<void>;
  refreshIce(): Promise<TurnServer[]>;
  /** Whether the connection is lost and being restored. */
  recovering(isRecovering: boolean): void;
  /** A text for the user. */
  status(text: string): void;
  audioBlocked(isBlocked: boolean): void;
  microphone(state: MicrophoneState): void;
  background(isHidden: boolean): void;
  awake(isAwake: boolean): void;
  /** `trouble`: why it can't be had, as a Russian text. */
  camera(state: CameraState, facing: CameraFacing, trouble?: string): void;
  /** Other streams are to be shown. */
  videoChanged(): void;
  videoAdaptation(status: CallState['videoAdaptation']): void;
  quality(report: CallState['quality']): void;
  route(route: NonNullable<CallState['route']>): void;
  /** The bytes sent so far. */
  traffic(sent: { audio: number; video: number }): void;
  /** Once, when the two first hear each other. */
  connected(): void;
  trace(label: string): void;
  /** The session has given up and closed itself. `reason` is for the user. */
  ended(reason: string): void;
};

export type PeerSessionOptions = {
  mode: string;
  iceServers: TurnServer[];
  callbacks: PeerSessionCallbacks;
  qualityMode: VoiceQualityMode;
  routing: CallRouting;
};

/** The media connection of one call. An `offer`, `accept` or `applyAnswer` that fails has closed it. */
export type PeerSession = {
  /** `trickle`: the peer takes the candidates one by one. */
  offer(
    session: string,
    voice: boolean,
    video: boolean,
    trickle: boolean,
    togetherEnvelope?: TogetherEnvelopeRef,
  ): Promise<SessionDescription>;
  /** Gives the answer. */
  accept(offer: SessionDescription): Promise<SessionDescription>;
  applyAnswer(answer: SessionDescription): Promise<void>;
  receiveIce(signal: IceSignal): Promise<void>;
  mute(isMuted: boolean): void;
  recoverMicrophone(): Promise<void>;
  resumeAudio(): Promise<void>;
  audioOutputs(): Promise<CallAudioOutputs>;
  selectAudioOutput(output: string): Promise<CallAudioOutputs>;
  /** `ceiling` in kbit/s. */
  setQuality(mode: VoiceQualityMode, fixedBitrate: number | undefined, ceiling: number): void;
  /** `ceiling` in bit/s. */
  setVideoQuality(mode: VideoQualityMode, ceiling: number): void;
  setTogetherCallAdaptation(isEnabled: boolean): void;
  setCameraEnabled(isEnabled: boolean): Promise<void>;
  switchCamera(): Promise<void>;
  videoStreams(): VideoStreams;
  close(): void;
};

export type VideoStreams = { local?: TrackStream | undefined; remote?: TrackStream | undefined };
