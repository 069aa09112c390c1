// Runs in a process of its own as long as a phone has a connection: here the sound and the picture of its calls really travel.
// In a thread, Node would crash now and then when something still comes for a phone that is gone.
import {
  IceCandidate,
  ProtectionProfileAes128CmHmacSha1_80 as PROTECTION,
  RTCDtlsFingerprint,
  RTCDtlsParameters,
  RTCDtlsTransport,
  RTCIceGatherer,
  RTCIceParameters,
  RTCIceTransport,
  RtpHeader,
} from 'werift';

/** A beep, in Opus. */
const VOICE = {
  payloadType: 111,
  ssrc: 1,
  payload: Buffer.from('989c1cc681c40a0bf92bdbbdb7db259ef69ab5cfd1', 'hex'),
  everyMs: 20,
  ticks: 960,
};
/** A grey square in VP8, after the byte that tells where a picture begins. Whole and tiny: it costs nobody anything. */
const PICTURE = {
  payloadType: 96,
  ssrc: 2,
  payload: Buffer.from('101002009d012a1000100000070885858899848801241000606b00feeb5a00', 'hex'),
  everyMs: 100,
  ticks: 9000,
};

/** What a phone that is gone doesn't hear needs nobody. */
const tell = news => process.send(news, () => {});
const tellState = state => tell({ kind: 'state', state });

// The network of a phone lets nothing through but what goes to the relay of the test's server.
const gatherer = new RTCIceGatherer({
  ...JSON.parse(process.argv[2]),
  forceTurn: true,
  useIpv4: true,
  useIpv6: false,
  filterStunResponse(_request, [, port]) {
    follow(port);
    return true;
  },
});
const ice = new RTCIceTransport(gatherer);
const certificate = await RTCDtlsTransport.SetupCertificate();
const dtls = new RTCDtlsTransport({}, ice, certificate, [PROTECTION]);

/** A browser with two networks has two ways to here, and closes one of them soon: it goes on asking only on the other. */
function follow(port) {
  const { connection } = ice;
  const way = connection.checkList.find(({ remoteCandidate, nominated }) => nominated && remoteCandidate.port === port);
  if (connection.nominated && way) connection.nominated = way;
}

/** Whoever opens the connection fails over an answer that a busy machine lets come twice. */
function takeEachOnce(client) {
  const taken = new Set();
  const take = client.onHandleHandshakes;
  client.onHandleHandshakes = answers =>
    take(answers.filter(({ msg_type: type }) => !taken.has(type) && taken.add(type)));
}

/** Packets so far. */
const traffic = { sent: 0, heard: 0, filmed: 0, seen: 0 };
/** Which of its devices are on. */
let devices = { microphone: true, camera: false };

/** Sends the packet of a stream that comes after `count` others. */
function send(stream, count) {
  const { payloadType, ssrc, payload, ticks } = stream;
  const [sequenceNumber, timestamp] = [count & 0xffff, (count * ticks) >>> 0];
  // It ends a picture, or begins a sound.
  const marker = stream === PICTURE || count === 0;
  void dtls.sendRtp(payload, new RtpHeader({ payloadType, ssrc, marker, sequenceNumber, timestamp }));
}

const orders = {
  gather: () => ice.gather(),
  learn: ({ candidate }) => ice.addRemoteCandidate(IceCandidate.fromJSON({ candidate })),
  use(order) {
    devices = order.devices;
  },
  async connect({ ufrag, password, fingerprint, hasOffered, opensDtls }) {
    ice.connection.iceControlling = hasOffered;
    ice.setRemoteParams(new RTCIceParameters({ usernameFragment: ufrag, password }));
    dtls.role = opensDtls ? 'client' : 'server';
    dtls.setRemoteParams(new RTCDtlsParameters([new RTCDtlsFingerprint('sha-256', fingerprint)], 'auto'));
    await ice.start();
    const started = dtls.start();
    if (opensDtls) takeEachOnce(dtls.dtls);
    await started;
    tellState('connected');
    setInterval(() => {
      if (devices.microphone) send(VOICE, traffic.sent++);
      tell({ kind: 'traffic', traffic });
    }, VOICE.everyMs);
    setInterval(() => devices.camera && send(PICTURE, traffic.filmed++), PICTURE.everyMs);
  },
};
process.on('disconnect', () => process.exit());
process.on('message', ({ kind, ...order }) => orders[kind](order)?.catch(() => tellState('failed')));

dtls.onRtp.subscribe(({ header }) => {
  traffic[header.payloadType === VOICE.payloadType ? 'heard' : 'seen']++;
});
ice.onIceCandidate.subscribe(found =>
  tell(found ? { kind: 'candidate', candidate: `candidate:${found.toJSON().candidate}` } : { kind: 'gathered' }),
);
ice.onStateChange.subscribe(state => {
  if (state === 'disconnected' || state === 'failed') tellState(state);
});

const { usernameFragment: ufrag, password } = ice.localParameters;
tell({ kind: 'identity', own: { ufrag, password, fingerprint: certificate.getFingerprints()[0].value } });
