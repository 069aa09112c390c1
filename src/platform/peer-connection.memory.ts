import { createMemoryTrack } from './media-stream.memory';
import type {
  LocalCandidate,
  MediaSender,
  PeerConfiguration,
  PeerConnection,
  PeerConnectionEvents,
  PeerStatistics,
  Transceiver,
} from './peer-connection';

type Writable<Type> = { -readonly [Key in keyof Type]: Type[Key] };

/** A connection to nobody: it keeps what it is told, and a test sets its states and reports its events. */
export type MemoryConnection = Writable<PeerConnection> & {
  configuration: PeerConfiguration;
  candidates: (LocalCandidate | null)[];
  /** The entries of the next statistics. */
  statistics: { id: string; type: string }[];
  report<Name extends keyof PeerConnectionEvents>(event: Name, detail?: PeerConnectionEvents[Name]): void;
};

/** The connections that a test's app has opened, the newest last. */
export const peerConnections: MemoryConnection[] = [];

export function openPeerConnection(configuration: PeerConfiguration): PeerConnection {
  const events = new EventTarget();
  const transceivers: Transceiver[] = [];
  let descriptions = 0;
  let agreed: PeerConnection['localDescription'] = null;
  const hasVideo = () =>
    transceivers.some(({ sender, receiver }) => [sender.track, receiver.track].some(track => track?.kind === 'video'));
  const describe = async () => {
    const voice = ['m=audio 9 UDP/TLS/RTP/SAVPF 111', 'a=rtpmap:111 opus/48000/2'];
    const video = hasVideo() ? ['m=video 9 UDP/TLS/RTP/SAVPF 96'] : [];
    return { sdp: ['v=0', `a=ice-ufrag:own${++descriptions}`, ...voice, ...video, ''].join('\r\n') };
  };
  const connection: MemoryConnection = {
    configuration,
    candidates: [],
    statistics: [],
    connectionState: 'new',
    iceConnectionState: 'new',
    iceGatheringState: 'new',
    signalingState: 'stable',
    localDescription: null,
    remoteDescription: null,
    createOffer: describe,
    createAnswer: describe,
    async setLocalDescription(description) {
      connection.localDescription = description.type === 'rollback' ? agreed : description;
      connection.signalingState = description.type === 'offer' ? 'have-local-offer' : 'stable';
      if (description.type === 'answer') agreed = description;
    },
    async setRemoteDescription(description) {
      connection.remoteDescription = description;
      connection.signalingState = description.type === 'offer' ? 'have-remote-offer' : 'stable';
      if (description.type === 'answer') agreed = connection.localDescription;
      if (/^m=video /m.test(description.sdp) && !hasVideo()) {
        connection.addTransceiver('video', { direction: 'sendrecv' });
      }
    },
    async addIceCandidate(candidate) {
      connection.candidates.push(candidate);
    },
    addTrack(track) {
      const sender = createSender(track);
      transceivers.push({ direction: 'sendrecv', sender, receiver: { track: null } });
      return sender;
    },
    addTransceiver(kind, { direction }) {
      const transceiver = { direction, sender: createSender(null), receiver: { track: createMemoryTrack(kind) } };
      transceivers.push(transceiver);
      return transceiver;
    },
    getTransceivers: () => transceivers,
    getSenders: () => transceivers.map(({ sender }) => sender),
    getStats: async (): Promise<PeerStatistics> => connection.statistics,
    setConfiguration(next) {
      connection.configuration = next;
    },
    close() {
      connection.connectionState = 'closed';
      connection.signalingState = 'closed';
    },
    addEventListener: (event, listener) => events.addEventListener(event, listener as never),
    removeEventListener: (event, listener) => events.removeEventListener(event, listener as never),
    report: (event, detail) => void events.dispatchEvent(Object.assign(new Event(event), detail)),
  };
  peerConnections.push(connection);
  return connection;
}

function createSender(first: MediaSender['track']): MediaSender {
  let track = first;
  let encodings: ReturnType<MediaSender['getParameters']>['encodings'] = [{ active: true }];
  return {
    get track() {
      return track;
    },
    async replaceTrack(next) {
      track = next;
    },
    getParameters: () => ({ encodings }),
    async setParameters(parameters) {
      encodings = parameters.encodings;
    },
  };
}
