// Runs in a thread of its own as long as a phone has a connection: here the sound and the picture of its calls really travel.
import { parentPort, workerData } from 'node:worker_threads';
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

const VOICE = 111;
const PICTURE = 96;
/** A beep, in Opus. */
const SOUND = Buffer.from('989c1cc681c40a0bf92bdbbdb7db259ef69ab5cfd1', 'hex');
const SOUND_MS = 20;
const SAMPLES = 960;
/** A grey square in VP8, after the byte that tells where a picture begins. Whole and tiny: it costs nobody anything. */
const SQUARE = Buffer.from('101002009d012a1000100000070885858899848801241000606b00feeb5a00', 'hex');
const PICTURE_MS = 100;
const PICTURE_TICKS = 90 * PICTURE_MS;

const tell = news => parentPort.postMessage(news);
const tellState = state => tell({ kind: 'state', state });

// The network of a phone lets nothing through but what goes to the relay of the test's server.
const gatherer = new RTCIceGatherer({
  ...workerData,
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

/** Packets so far. */
const traffic = { sent: 0, heard: 0, filmed: 0, seen: 0 };
/** Which of its devices are on. */
let devices = { microphone: true, camera: false };

function speak() {
  const { sent } = traffic;
  const [sequenceNumber, timestamp] = [sent & 0xffff, (sent * SAMPLES) >>> 0];
  void dtls.sendRtp(
    SOUND,
    new RtpHeader({ payloadType: VOICE, ssrc: 1, marker: sent === 0, sequenceNumber, timestamp }),
  );
  traffic.sent++;
}

function film() {
  const { filmed } = traffic;
  const [sequenceNumber, timestamp] = [filmed & 0xffff, (filmed * PICTURE_TICKS) >>> 0];
  void dtls.sendRtp(SQUARE, new RtpHeader({ payloadType: PICTURE, ssrc: 2, marker: true, sequenceNumber, timestamp }));
  traffic.filmed++;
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
    await dtls.start();
    tellState('connected');
    setInterval(() => {
      if (devices.microphone) speak();
      tell({ kind: 'traffic', traffic });
    }, SOUND_MS);
    setInterval(() => devices.camera && film(), PICTURE_MS);
  },
};
parentPort.on('message', ({ kind, ...order }) => orders[kind](order)?.catch(() => tellState('failed')));

dtls.onRtp.subscribe(({ header }) => {
  traffic[header.payloadType === VOICE ? 'heard' : 'seen']++;
});
ice.onIceCandidate.subscribe(found =>
  tell(found ? { kind: 'candidate', candidate: `candidate:${found.toJSON().candidate}` } : { kind: 'gathered' }),
);
ice.onStateChange.subscribe(state => {
  if (state === 'disconnected' || state === 'failed') tellState(state);
});

const { usernameFragment: ufrag, password } = ice.localParameters;
tell({ kind: 'identity', own: { ufrag, password, fingerprint: certificate.getFingerprints()[0].value } });
