// Runs in a thread of its own as long as a phone has a connection: here the sound and the picture of its calls really travel.
import { parentPort, workerData } from 'node:worker_threads';
import {
  IceCandidate,
  PictureLossIndication,
  ProtectionProfileAes128CmHmacSha1_80 as PROTECTION,
  RTCDtlsFingerprint,
  RTCDtlsParameters,
  RTCDtlsTransport,
  RTCIceGatherer,
  RTCIceParameters,
  RTCIceTransport,
  RtcpPayloadSpecificFeedback,
  RtpHeader,
} from 'werift';

const VOICE = 111;
const PICTURE = 96;
/** A beep, in Opus. */
const SOUND = Buffer.from('989c1cc681c40a0bf92bdbbdb7db259ef69ab5cfd1', 'hex');
const SOUND_MS = 20;
const SAMPLES = 960;
const WHOLE_PICTURE_MS = 500;

const tell = news => parentPort.postMessage(news);
const tellState = state => tell({ kind: 'state', state });

// The network of a phone lets nothing through but what goes to the relay of the test's server.
const gatherer = new RTCIceGatherer({ ...workerData, forceTurn: true, useIpv4: true, useIpv6: false });
const ice = new RTCIceTransport(gatherer);
const certificate = await RTCDtlsTransport.SetupCertificate();
const dtls = new RTCDtlsTransport({}, ice, certificate, [PROTECTION]);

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

/** When a whole picture was asked for. */
let askedAt = Number.NEGATIVE_INFINITY;

/** The camera films a mirror: the other one sees what comes from there. */
function film({ header, payload }) {
  const { marker, sequenceNumber, timestamp } = header;
  void dtls.sendRtp(payload, new RtpHeader({ payloadType: PICTURE, ssrc: 2, marker, sequenceNumber, timestamp }));
  traffic.filmed++;
  // Most pictures only tell what has changed since the last. Whole ones are large: a busy machine doesn't get through many.
  if (performance.now() - askedAt > WHOLE_PICTURE_MS) {
    askedAt = performance.now();
    const feedback = new PictureLossIndication({ senderSsrc: 2, mediaSsrc: header.ssrc });
    void dtls.sendRtcp([new RtcpPayloadSpecificFeedback({ feedback })]);
  }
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
  },
};
parentPort.on('message', ({ kind, ...order }) => orders[kind](order)?.catch(() => tellState('failed')));

dtls.onRtp.subscribe(packet => {
  const { payloadType } = packet.header;
  traffic[payloadType === VOICE ? 'heard' : 'seen']++;
  if (payloadType === PICTURE && devices.camera) film(packet);
});
ice.onIceCandidate.subscribe(found =>
  tell(found ? { kind: 'candidate', candidate: `candidate:${found.toJSON().candidate}` } : { kind: 'gathered' }),
);
ice.onStateChange.subscribe(state => {
  if (state === 'disconnected' || state === 'failed') tellState(state);
});

const { usernameFragment: ufrag, password } = ice.localParameters;
tell({ kind: 'identity', own: { ufrag, password, fingerprint: certificate.getFingerprints()[0].value } });
