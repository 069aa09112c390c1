import { type ChildProcess, fork } from 'node:child_process';
import { randomBytes, randomUUID } from 'node:crypto';
import { setImmediate } from 'node:timers';
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises';

type Kind = 'audio' | 'video';
type Track = { id: string; kind: Kind; remote: boolean; enabled: boolean; readyState: string; settings: object };
type Description = { type: string; sdp: string };
type Configuration = { iceServers: { urls: string[]; username: string; credential: string }[] };
/** By what the two sides of a connection know each other. */
type Identity = { ufrag: string; password: string; fingerprint: string };
/** Packets so far. */
type Traffic = { sent: number; heard: number; filmed: number; seen: number };
/** What the process of a connection does, and what it tells: see `call-line.mjs`. */
type LineOrder =
  | { kind: 'gather' }
  | { kind: 'learn'; candidate: string }
  | { kind: 'use'; devices: { microphone: boolean; camera: boolean } }
  | ({ kind: 'connect'; hasOffered: boolean; opensDtls: boolean } & Identity);
type LineNews =
  | { kind: 'identity'; own: Identity }
  | { kind: 'candidate'; candidate: string }
  | { kind: 'gathered' }
  | { kind: 'state'; state: 'connected' | 'disconnected' | 'failed' }
  | { kind: 'traffic'; traffic: Traffic };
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

/** The one relay that the app has got is that of the test's server, wherever its name leads outside. */
function relayOf({ iceServers: [server] }: Configuration) {
  const { urls, username: turnUsername, credential: turnPassword } = server!;
  return { turnServer: ['127.0.0.1', Number(/^turn:[^?]+:(\d+)/.exec(urls[0]!)![1])], turnUsername, turnPassword };
}

/**
 * The native half of `react-native-webrtc`: it negotiates as a phone does. The microphone beeps, and the camera films
 * a grey wall. `script` is the one of the process in which a connection carries both.
 */
export function webrtcModule(script: string, emit: (event: string, value: object) => void) {
  const tracks = new Map<string, Track>();
  const connections = new Map<number, Connection>();
  /** Those with what comes from the other side. */
  const receivedStreams = new Set<string>();

  class Connection {
    readonly transceivers: Transceiver[] = [];
    local: Description | undefined;
    remote: Description | undefined;
    traffic: Traffic = { sent: 0, heard: 0, filmed: 0, seen: 0 };
    private readonly line: ChildProcess;
    private readonly own: Promise<Identity>;
    private signaling = 'stable';
    private isGathering = false;
    private hasOwnWay = false;
    private hasOtherWay = false;
    private state = 'new';

    constructor(
      private readonly id: number,
      configuration: Configuration,
    ) {
      this.line = fork(script, [JSON.stringify(relayOf(configuration))], { execArgv: [] });
      this.own = new Promise((resolve, reject) => {
        this.line.on('message', (news: LineNews) => {
          if (news.kind === 'identity') resolve(news.own);
          else this.follow(news);
        });
        this.line.on('exit', () => reject(new Error('PeerConnection is closed')));
      });
      this.own.catch(() => {});
    }

    private follow(news: Exclude<LineNews, { kind: 'identity' }>) {
      if (this.state === 'closed') return;
      if (news.kind === 'traffic') this.traffic = news.traffic;
      else if (news.kind === 'state') this.setState(news.state, news.state);
      else if (news.kind === 'candidate') this.found(news.candidate);
      else this.tell('peerConnectionIceGatheringChanged', { iceGatheringState: 'complete', sdp: this.local });
    }
    private order(order: LineOrder) {
      if (this.line.connected) this.line.send(order);
    }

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

    /** The microphone or the camera, or its switch, is another one. */
    capture() {
      const isOn = (wanted: Kind) => this.transceivers.some(({ kind, sent }) => kind === wanted && sent?.enabled);
      this.order({ kind: 'use', devices: { microphone: isOn('audio'), camera: isOn('video') } });
    }

    async describe(type: 'offer' | 'answer'): Promise<Description> {
      const { ufrag, password, fingerprint } = await this.own;
      for (const [index, each] of this.transceivers.entries()) each.mid ??= String(index);
      const sections = this.transceivers.map(({ kind, mid, direction }) => {
        const {
          payloadType: codec,
          mimeType,
          clockRate,
          channels,
          sdpFmtpLine,
        } = { channels: 0, sdpFmtpLine: '', ...CODECS[kind] };
        return [
          `m=${kind} 9 UDP/TLS/RTP/SAVPF ${codec}`,
          'c=IN IP4 0.0.0.0',
          'a=rtcp:9 IN IP4 0.0.0.0',
          `a=ice-ufrag:${ufrag}`,
          `a=ice-pwd:${password}`,
          'a=ice-options:trickle renomination',
          `a=fingerprint:sha-256 ${fingerprint}`,
          `a=setup:${type === 'offer' ? 'actpass' : 'active'}`,
          `a=mid:${mid}`,
          `a=${direction}`,
          'a=rtcp-mux',
          `a=rtpmap:${codec} ${mimeType.split('/')[1]}/${clockRate}${channels ? `/${channels}` : ''}`,
          ...(sdpFmtpLine ? [`a=fmtp:${codec} ${sdpFmtpLine}`] : []),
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

    async setLocal(given: Description | null) {
      const description = given ?? (await this.describe(this.signaling === 'have-remote-offer' ? 'answer' : 'offer'));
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
      for (const [candidate] of description.sdp.matchAll(/(?<=^a=)candidate:.+$/gm)) this.learn(candidate);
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
      if (this.isGathering || !this.local) return;
      this.isGathering = true;
      this.tell('peerConnectionIceGatheringChanged', { iceGatheringState: 'gathering' });
      this.order({ kind: 'gather' });
    }
    private found(candidate: string) {
      this.hasOwnWay = true;
      this.local = { ...this.local!, sdp: `${this.local!.sdp}a=${candidate}\r\n` };
      const place = { sdpMid: this.transceivers[0]?.mid ?? '0', sdpMLineIndex: 0 };
      this.tell('peerConnectionGotICECandidate', { sdp: this.local, candidate: { candidate, ...place } });
      this.connect();
    }
    learn(candidate: string) {
      if (/ typ relay( |$)/.test(candidate)) {
        this.hasOtherWay = true;
        this.order({ kind: 'learn', candidate });
        this.connect();
      }
      return this.remote;
    }
    private connect() {
      if (this.state !== 'new' || !this.hasOwnWay || !this.hasOtherWay || this.signaling !== 'stable') return;
      const read = (name: string) => new RegExp(`^a=${name}:(.+?)\r?$`, 'm').exec(this.remote!.sdp)![1]!;
      this.order({
        kind: 'connect',
        ufrag: read('ice-ufrag'),
        password: read('ice-pwd'),
        fingerprint: read('fingerprint').replace(/^sha-256 /, ''),
        hasOffered: this.local!.type === 'offer',
        opensDtls: read('setup') !== 'active',
      });
      this.setState('connecting', 'checking');
    }
    private setState(connectionState: string, iceConnectionState: string) {
      if (connectionState === this.state) return;
      this.state = connectionState;
      this.tell('peerConnectionIceConnectionChanged', { iceConnectionState });
      this.tell('peerConnectionStateChanged', { connectionState });
    }
    close() {
      this.line.kill('SIGKILL');
      this.setState('closed', 'closed');
      this.setSignaling('closed');
    }

    statistics() {
      const timestamp = Date.now() * 1000;
      const { sent, heard, filmed, seen } = this.traffic;
      const entries = this.transceivers.flatMap(({ kind, mid }) => {
        const [packetsSent, packetsReceived] = kind === 'audio' ? [sent, heard] : [filmed, seen];
        const common = { kind, mid };
        return [
          {
            ...common,
            type: 'inbound-rtp',
            id: `in${mid}`,
            packetsReceived,
            bytesReceived: packetsReceived * 80,
            packetsLost: 0,
            jitter: 0,
          },
          { ...common, type: 'outbound-rtp', id: `out${mid}`, packetsSent, bytesSent: packetsSent * 80 },
        ];
      });
      const way = [
        {
          type: 'transport',
          id: 'T',
          selectedCandidatePairId: 'P',
          bytesSent: sent * 80,
          bytesReceived: (heard + seen) * 80,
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
  const module = {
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
    mediaStreamRelease: (id: string) => void receivedStreams.delete(id),
    mediaStreamAddTrack(id: string, connection: number) {
      if (connection !== -1) receivedStreams.add(id);
    },
    mediaStreamRemoveTrack() {},
    mediaStreamTrackRelease: (id: string) => void tracks.delete(id),
    mediaStreamTrackSetEnabled(_connection: number, id: string, isEnabled: boolean) {
      const track = tracks.get(id);
      if (track) track.enabled = isEnabled;
      for (const connection of connections.values()) connection.capture();
    },
    mediaStreamTrackSetVolume() {},
    mediaStreamTrackApplyConstraints: async (id: string) => trackOf(id).settings,

    peerConnectionInit: (configuration: Configuration, id: number) =>
      !!connections.set(id, new Connection(id, configuration)),
    peerConnectionSetConfiguration() {},
    peerConnectionAddTrack(id: number, trackId: string) {
      const track = trackOf(trackId);
      const transceiver = at(id).add(track.kind, 'sendrecv', track);
      at(id).capture();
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
    peerConnectionCreateOffer: async (id: number) => at(id).result(await at(id).describe('offer')),
    peerConnectionCreateAnswer: async (id: number) => at(id).result(await at(id).describe('answer')),
    peerConnectionSetLocalDescription: async (id: number, description: Description | null) =>
      at(id).setLocal(description),
    async peerConnectionSetRemoteDescription(id: number, description: Description) {
      const result = at(id).setRemote(description);
      // The app must have heard of the tracks by then: later it misses them.
      await nextTurn();
      return result;
    },
    peerConnectionAddICECandidate: async (id: number, { candidate }: { candidate: string }) => at(id).learn(candidate),
    peerConnectionGetStats: async (id: number) => at(id).statistics(),
    peerConnectionRestartIce() {},
    peerConnectionClose: (id: number) => connections.get(id)?.close(),
    peerConnectionDispose: (id: number) => void connections.delete(id),

    senderReplaceTrack: async (id: number, sender: string, trackId: string | null) => {
      const found = at(id).transceivers.find(each => each.id === sender);
      if (found) found.sent = trackId ? trackOf(trackId) : undefined;
      at(id).capture();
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
  return {
    module,
    isReceived: (stream: unknown) => receivedStreams.has(stream as string),
    /** Whether a voice, or a picture, is coming from the other side. */
    async receives(what: 'heard' | 'seen') {
      const call = [...connections.values()].at(-1);
      const before = call?.traffic[what];
      await wait(100);
      return call !== undefined && call.traffic[what] > before!;
    },
  };
}
