import { RTCPeerConnection } from 'react-native-webrtc';
import type { MediaTrack, TrackStream } from './media-stream';

export type IceServer = { urls: string | string[]; username?: string; credential?: string };

export type PeerConfiguration = {
  iceServers: IceServer[];
  /** "relay" lets nothing pass but what goes through a relay. */
  iceTransportPolicy: 'relay' | 'all';
};

export type LocalCandidate = {
  /** Names this device's own address, behind "raddr" also when it is a relayed one. */
  candidate: string;
  sdpMid?: string | null;
  sdpMLineIndex?: number | null;
  usernameFragment?: string | null;
};

/** "rollback", with an empty SDP, takes an offer back that has no answer yet. */
type Description = { type: 'offer' | 'answer' | 'rollback'; sdp: string };

export type SenderEncoding = {
  active?: boolean;
  maxBitrate?: number | null;
  maxFramerate?: number | null;
  scaleResolutionDownBy?: number | null;
};

export type MediaSender = {
  readonly track: MediaTrack | null;
  /** On Android a refusal isn't reported: look at `track` afterwards. */
  replaceTrack(track: MediaTrack | null): Promise<void>;
  /** Change a copy made through JSON, never this: on Android it is what the sender itself holds. */
  getParameters(): { encodings: SenderEncoding[] };
  setParameters(parameters: { encodings: SenderEncoding[] }): Promise<void>;
};

export type Transceiver = {
  direction: string;
  readonly sender: MediaSender;
  readonly receiver: { readonly track: MediaTrack | null };
};

/** Entries of many kinds; their members are named as in the standard on WebRTC statistics. */
export type PeerStatistics = { forEach(visit: (entry: { id: string; type: string }) => void): void };

export type PeerConnectionEvents = {
  connectionstatechange: unknown;
  iceconnectionstatechange: unknown;
  icegatheringstatechange: unknown;
  signalingstatechange: unknown;
  /** Null: there are no more. */
  icecandidate: { readonly candidate: LocalCandidate | null };
  track: { readonly track: MediaTrack | null };
  datachannel: { readonly channel: { close(): void } };
};

/** What calls use of a WebRTC connection, as the browser and Android's package both have it. */
export type PeerConnection = {
  readonly connectionState: string;
  readonly iceConnectionState: string;
  readonly iceGatheringState: string;
  readonly signalingState: string;
  /** Holds the candidates found so far. */
  readonly localDescription: { readonly type: string | null; readonly sdp: string } | null;
  readonly remoteDescription: { readonly type: string | null; readonly sdp: string } | null;
  createOffer(options?: { iceRestart?: boolean }): Promise<{ sdp?: string }>;
  createAnswer(): Promise<{ sdp?: string }>;
  setLocalDescription(description: Description): Promise<void>;
  setRemoteDescription(description: Description): Promise<void>;
  /** Null: the other side has no more. */
  addIceCandidate(candidate: LocalCandidate | null): Promise<void>;
  addTrack(track: MediaTrack, stream: TrackStream): MediaSender;
  addTransceiver(kind: 'audio' | 'video', options: { direction: 'sendrecv' }): Transceiver;
  getTransceivers(): Transceiver[];
  getSenders(): MediaSender[];
  getStats(): Promise<PeerStatistics>;
  setConfiguration(configuration: PeerConfiguration): void;
  close(): void;
  addEventListener<Name extends keyof PeerConnectionEvents>(
    event: Name,
    listener: (event: PeerConnectionEvents[Name]) => void,
  ): void;
  removeEventListener<Name extends keyof PeerConnectionEvents>(
    event: Name,
    listener: (event: PeerConnectionEvents[Name]) => void,
  ): void;
};

/** `configuration` may be changed by the connection. */
export function openPeerConnection(configuration: PeerConfiguration): PeerConnection {
  return new RTCPeerConnection(configuration);
}
