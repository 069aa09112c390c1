import { randomBytes, randomUUID } from 'node:crypto';
import { setImmediate, setTimeout } from 'node:timers';

type Kind = 'audio' | 'video';
type Track = { id: string; kind: Kind; remote: boolean; enabled: boolean; readyState: string; settings: object };
type Description = { type: string; sdp: string };
type Direction = 'sendrecv' | 'sendonly' | 'recvonly' | 'inactive';

const hex = (bytes: number) => randomBytes(bytes).toString('hex');
const CODECS = {
  audio: {
    payloadType: 111,
    mimeType: 'audio/opus',
    clockRate: 48_000,
    channels: 2,
    sdpFmtpLine: 'minptime=10;useinbandfec=1',
  },
  video: { payloadType: 96, mimeType: 'video/VP8', clockRate: 90_000 },
};

class Transceiver {
  readonly id = randomUUID();
  mid: string | null = null;
  currentDirection: Direction | null = null;
  sent: Track | undefined;
  encodings: object[] = [{ active: true }];
  readonly received: Track;
  constructor(
    readonly connection: number,
    readonly kind: Kind,
    public direction: Direction,
  ) {
    this.received = { id: randomUUID(), kind, remote: true, enabled: true, readyState: 'live', settings: {} };
  }
  parameters() {
    const { encodings } = this;
    const common = { codecs: [CODECS[this.kind]], headerExtensions: [], rtcp: { cname: 'phone', reducedSize: true } };
    return { ...common, transactionId: hex(8), encodings, degradationPreference: 'balanced' };
  }
  describe() {
    const { id, mid, direction, currentDirection, connection: peerConnectionId, sent, received } = this;
    const rtpParameters = this.parameters();
    return {
      id,
      peerConnectionId,
      mid,
      direction,
      ...(currentDirection && { currentDirection }),
      isStopped: false,
      sender: { id, peerConnectionId, track: sent ?? null, rtpParameters },
      receiver: { id: `${id}-in`, peerConnectionId, track: { ...received, peerConnectionId }, rtpParameters },
    };
  }
}

/**
 * The native half of `react-native-webrtc`: it negotiates as a phone does, and counts as connected once both sides know a
 * way to each other. No sound and no picture travels.
 */
export function webrtcModule(emit: (event: string, value: object) => void) {
  const tracks = new Map<string, Track>();
  const connections = new Map<number, Connection>();

  class Connection {
    readonly transceivers: Transceiver[] = [];
    local: Description | undefined;
    remote: Description | undefined;
    private readonly ufrag = hex(4);
    private readonly since = Date.now();
    private signaling = 'stable';
    private hasOwnWay = false;
    private hasOtherWay = false;
    private state = 'new';

    constructor(private readonly id: number) {}

    private tell(event: string, value: object) {
      emit(event, { pcId: this.id, ...value });
    }
    private setSignaling(signalingState: string) {
      if (this.signaling === signalingState) return;
      this.signaling = signalingState;
      this.tell('peerConnectionSignalingStateChanged', { signalingState });
    }

    add(kind: Kind, direction: Direction, track?: Track) {
      const free = track && this.transceivers.find(each => each.kind === kind && !each.sent);
      const transceiver = free ?? new Transceiver(this.id, kind, direction);
      if (free) free.direction = 'sendrecv';
      else this.transceivers.push(transceiver);
      transceiver.sent = track;
      return transceiver;
    }

    describe(type: 'offer' | 'answer'): Description {
      for (const [index, each] of this.transceivers.entries()) each.mid ??= String(index);
      const sections = this.transceivers.map(({ kind, mid, direction }) => {
        const {
          payloadType: type,
          mimeType,
          clockRate,
          channels,
          sdpFmtpLine,
        } = { channels: 0, sdpFmtpLine: '', ...CODECS[kind] };
        return [
          `m=${kind} 9 UDP/TLS/RTP/SAVPF ${type}`,
          'c=IN IP4 0.0.0.0',
          'a=rtcp:9 IN IP4 0.0.0.0',
          `a=ice-ufrag:${this.ufrag}`,
          `a=ice-pwd:${this.ufrag}${'0'.repeat(16)}`,
          'a=ice-options:trickle renomination',
          `a=fingerprint:sha-256 ${Array(32).fill('AB').join(':')}`,
          'a=setup:actpass',
          `a=mid:${mid}`,
          `a=${direction}`,
          'a=rtcp-mux',
          `a=rtpmap:${type} ${mimeType.split('/')[1]}/${clockRate}${channels ? `/${channels}` : ''}`,
          ...(sdpFmtpLine ? [`a=fmtp:${type} ${sdpFmtpLine}`] : []),
        ];
      });
      const mids = this.transceivers.map(({ mid }) => mid).join(' ');
      const head = [
        'v=0',
        'o=- 1 2 IN IP4 127.0.0.1',
        's=-',
        't=0 0',
        `a=group:BUNDLE ${mids}`,
        'a=msid-semantic: WMS',
      ];
      return { type, sdp: `${[...head, ...sections.flat()].join('\r\n')}\r\n` };
    }

    setLocal(given: Description | null) {
      const description = given ?? this.describe(this.signaling === 'have-remote-offer' ? 'answer' : 'offer');
      if (description.type === 'rollback') {
        this.setSignaling('stable');
        return this.result({ type: '', sdp: '' });
      }
      this.local = description;
      this.negotiated(description.type === 'answer', 'have-local-offer');
      setImmediate(() => this.gather());
      return this.result(description);
    }

    setRemote(description: Description) {
      this.remote = description;
      const fresh: Transceiver[] = [];
      for (const section of description.sdp.split(/^m=/m).slice(1)) {
        const [, kind] = /^(audio|video)/.exec(section) ?? [];
        const [, mid = null] = /^a=mid:(\S+)/m.exec(section) ?? [];
        if (!kind) continue;
        let found =
          this.transceivers.find(each => each.mid === mid) ??
          this.transceivers.find(each => each.mid === null && each.kind === kind);
        if (!found) {
          found = new Transceiver(this.id, kind as Kind, 'recvonly');
          this.transceivers.push(found);
          fresh.push(found);
        }
        found.mid = mid;
        const streams = [{ streamId: `remote-${this.id}`, streamReactTag: `remote-${this.id}`, tracks: [] }];
        const { receiver, ...transceiver } = found.describe();
        this.tell('peerConnectionOnTrack', {
          receiver,
          transceiver: { ...transceiver, receiver },
          streams,
          transceiverOrder: this.transceivers.indexOf(found),
        });
      }
      this.negotiated(description.type === 'answer', 'have-remote-offer');
      if (/^a=candidate:/m.test(description.sdp)) this.learn();
      const newTransceivers = fresh.map(each => ({
        transceiverOrder: this.transceivers.indexOf(each),
        transceiver: each.describe(),
      }));
      return { ...this.result(description), newTransceivers };
    }

    private negotiated(isDone: boolean, otherwise: string) {
      if (isDone) for (const each of this.transceivers) each.currentDirection = each.direction;
      this.setSignaling(isDone ? 'stable' : otherwise);
      this.connect();
    }
    result(sdpInfo: Description) {
      const transceiversInfo = this.transceivers.map(each => ({
        transceiverId: each.id,
        mid: each.mid,
        currentDirection: each.currentDirection,
        isStopped: false,
        senderRtpParameters: each.parameters(),
        receiverRtpParameters: each.parameters(),
      }));
      return { sdpInfo, transceiversInfo };
    }

    private gather() {
      if (this.hasOwnWay || !this.local) return;
      this.hasOwnWay = true;
      this.tell('peerConnectionIceGatheringChanged', { iceGatheringState: 'gathering' });
      const line = `candidate:1 1 udp 41885695 127.0.0.1 ${50_000 + this.id} typ relay raddr 0.0.0.0 rport 0 generation 0 ufrag ${this.ufrag}`;
      this.local = { ...this.local, sdp: `${this.local.sdp}a=${line}\r\n` };
      const candidate = { candidate: line, sdpMid: this.transceivers[0]?.mid ?? '0', sdpMLineIndex: 0 };
      this.tell('peerConnectionGotICECandidate', { sdp: this.local, candidate });
      this.tell('peerConnectionIceGatheringChanged', { iceGatheringState: 'complete', sdp: this.local });
      this.connect();
    }
    learn() {
      this.hasOtherWay = true;
      this.connect();
      return this.remote;
    }
    private connect() {
      if (this.state !== 'new' || !this.hasOwnWay || !this.hasOtherWay || this.signaling !== 'stable') return;
      this.setState('connecting', 'checking');
      setTimeout(() => this.state === 'connecting' && this.setState('connected', 'connected'), 50);
    }
    private setState(connectionState: string, iceConnectionState: string) {
      this.state = connectionState;
      this.tell('peerConnectionIceConnectionChanged', { iceConnectionState });
      this.tell('peerConnectionStateChanged', { connectionState });
    }
    close() {
      this.setState('closed', 'closed');
      this.setSignaling('closed');
    }

    /** As if both sides had sent without a pause since they are connected. */
    statistics() {
      const timestamp = Date.now() * 1000;
      const packets = this.state === 'connected' ? Math.round((Date.now() - this.since) / 20) : 0;
      const entries = this.transceivers.flatMap(({ kind, mid }) => [
        {
          type: 'inbound-rtp',
          id: `in${mid}`,
          kind,
          mid,
          packetsReceived: packets,
          bytesReceived: packets * 80,
          packetsLost: 0,
          jitter: 0,
        },
        { type: 'outbound-rtp', id: `out${mid}`, kind, mid, packetsSent: packets, bytesSent: packets * 80 },
      ]);
      const way = [
        {
          type: 'transport',
          id: 'T',
          selectedCandidatePairId: 'P',
          bytesSent: packets * 80,
          bytesReceived: packets * 80,
        },
        {
          type: 'candidate-pair',
          id: 'P',
          state: 'succeeded',
          nominated: true,
          localCandidateId: 'L',
          remoteCandidateId: 'R',
          currentRoundTripTime: 0.05,
        },
        { type: 'local-candidate', id: 'L', candidateType: 'relay', protocol: 'udp' },
        { type: 'remote-candidate', id: 'R', candidateType: 'relay', protocol: 'udp' },
      ];
      return JSON.stringify([...way, ...entries].map(entry => [entry.id, { timestamp, ...entry }]));
    }
  }

  const at = (id: number) => {
    const found = connections.get(id);
    if (!found) throw new Error(`PeerConnection ${id} not found`);
    return found;
  };
  const trackOf = (id: string) => tracks.get(id)!;
  return {
    addListener() {},
    removeListeners() {},
    getUserMedia(asked: { audio?: unknown; video?: unknown }, done: (id: string, tracks: Track[]) => void) {
      const kinds = (['audio', 'video'] as const).filter(kind => asked[kind]);
      const opened = kinds.map(kind => {
        const settings = kind === 'video' ? { width: 1280, height: 720, frameRate: 30, facingMode: 'user' } : {};
        const track: Track = { id: randomUUID(), kind, remote: false, enabled: true, readyState: 'live', settings };
        tracks.set(track.id, track);
        return track;
      });
      setImmediate(done, randomUUID(), opened);
    },
    enumerateDevices: (tell: (devices: object[]) => void) => setImmediate(tell, []),
    mediaStreamCreate() {},
    mediaStreamRelease() {},
    mediaStreamAddTrack() {},
    mediaStreamRemoveTrack() {},
    mediaStreamTrackRelease: (id: string) => void tracks.delete(id),
    mediaStreamTrackSetEnabled() {},
    mediaStreamTrackSetVolume() {},
    mediaStreamTrackApplyConstraints: async (id: string) => trackOf(id).settings,

    peerConnectionInit: (_configuration: object, id: number) => !!connections.set(id, new Connection(id)),
    peerConnectionSetConfiguration() {},
    peerConnectionAddTrack(id: number, trackId: string) {
      const track = trackOf(trackId);
      const transceiver = at(id).add(track.kind, 'sendrecv', track);
      const described = transceiver.describe();
      return {
        transceiverOrder: at(id).transceivers.indexOf(transceiver),
        transceiver: described,
        sender: described.sender,
      };
    },
    peerConnectionAddTransceiver(
      id: number,
      { type, trackId, init }: { type?: Kind; trackId?: string; init?: { direction?: Direction } },
    ) {
      const track = trackId ? trackOf(trackId) : undefined;
      const transceiver = new Transceiver(id, track?.kind ?? type!, init?.direction ?? 'sendrecv');
      transceiver.sent = track;
      at(id).transceivers.push(transceiver);
      return { transceiverOrder: at(id).transceivers.indexOf(transceiver), transceiver: transceiver.describe() };
    },
    peerConnectionRemoveTrack: () => true,
    peerConnectionCreateOffer: async (id: number) => at(id).result(at(id).describe('offer')),
    peerConnectionCreateAnswer: async (id: number) => at(id).result(at(id).describe('answer')),
    peerConnectionSetLocalDescription: async (id: number, description: Description | null) =>
      at(id).setLocal(description),
    peerConnectionSetRemoteDescription: async (id: number, description: Description) => at(id).setRemote(description),
    peerConnectionAddICECandidate: async (id: number) => at(id).learn(),
    peerConnectionGetStats: async (id: number) => at(id).statistics(),
    peerConnectionRestartIce() {},
    peerConnectionClose: (id: number) => connections.get(id)?.close(),
    peerConnectionDispose: (id: number) => void connections.delete(id),

    senderReplaceTrack: async (id: number, sender: string, trackId: string | null) => {
      const found = at(id).transceivers.find(each => each.id === sender);
      if (found) found.sent = trackId ? trackOf(trackId) : undefined;
    },
    senderSetParameters: async (id: number, sender: string, { encodings }: { encodings: object[] }) => {
      const found = at(id).transceivers.find(each => each.id === sender)!;
      found.encodings = encodings;
      return found.parameters();
    },
    senderGetCapabilities: (kind: Kind) => ({ codecs: [CODECS[kind]] }),
    receiverGetCapabilities: (kind: Kind) => ({ codecs: [CODECS[kind]] }),
    transceiverSetDirection: async (id: number, sender: string, direction: Direction) => {
      const found = at(id).transceivers.find(each => each.id === sender);
      if (found) found.direction = direction;
    },
    transceiverStop: async () => {},
    transceiverSetCodecPreferences() {},
  };
}
