import { expect, test } from 'vitest';
import { boundedCallVideoBitrate, callVideoCaptureProfile, opusDescription, videoDescription } from './sdp-profile';

const lines = (...all: string[]) => all.map(line => `${line}\r\n`).join('');

const head = lines('v=0', 'o=- 1 2 IN IP4 127.0.0.1', 's=-', 't=0 0', 'a=group:BUNDLE 0 1');
const data = lines('m=application 9 UDP/DTLS/SCTP webrtc-datachannel', 'c=IN IP4 0.0.0.0', 'a=ptime:10');

test('the voice keeps nothing but Opus, with our parameters', () => {
  const voice = lines(
    'm=audio 9 UDP/TLS/RTP/SAVPF 111 63 9 0 110',
    'c=IN IP4 0.0.0.0',
    'a=rtcp-fb:* nack',
    'a=rtpmap:111 OPUS/48000/2',
    'a=rtcp-fb:111 transport-cc',
    'a=fmtp:111 minptime=10;useinbandfec=1',
    'a=rtpmap:63 red/48000/2',
    'a=fmtp:63 111/111',
    'a=rtpmap:9 G722/8000',
    'a=rtpmap:110 telephone-event/48000',
    'a=maxptime:60',
    'a=ssrc:1 cname:x',
  );
  const description = { type: 'offer' as const, sdp: head + voice + data };
  expect(opusDescription(description)).toEqual({
    type: 'offer',
    sdp:
      head +
      lines(
        'm=audio 9 UDP/TLS/RTP/SAVPF 111',
        'c=IN IP4 0.0.0.0',
        'a=rtcp-fb:* nack',
        'a=rtpmap:111 OPUS/48000/2',
        'a=rtcp-fb:111 transport-cc',
        'a=ssrc:1 cname:x',
        'a=fmtp:111 minptime=10;useinbandfec=1;usedtx=1;stereo=0;sprop-stereo=0;maxaveragebitrate=64000',
        'a=ptime:20',
      ) +
      data,
  });
});

test.each([
  ['', 'Не удалось подготовить голосовой звонок.'],
  [head + data, 'В соединении нет голосовой дорожки.'],
  [head + lines('m=audio 9 RTP/SAVPF 0', 'a=rtpmap:0 PCMU/8000'), 'Браузер не поддерживает голосовой кодек Opus.'],
])('a voice that can not be sent is refused (%#)', (sdp, message) => {
  expect(() => opusDescription({ sdp })).toThrow(message);
});

test('the picture says how much of it may be sent, in place of what it said before', () => {
  const video = (...bandwidth: string[]) =>
    lines('m=video 9 UDP/TLS/RTP/SAVPF 96', 'c=IN IP4 0.0.0.0', ...bandwidth, 'a=mid:1');
  const { sdp } = videoDescription({ sdp: head + video('b=AS:5', 'b=TIAS:5000') + data }, 1_000_001);
  expect(sdp).toBe(head + video('b=AS:1001', 'b=TIAS:1000001') + data);
});

test.each([
  [undefined, 900_000, 640],
  [Number.NaN, 900_000, 640],
  [-1, 900_000, 640],
  [10, 40_000, 640],
  [1_199_999.9, 1_199_999, 640],
  [1_200_000, 1_200_000, 1280],
  [9_000_000, 2_500_000, 1280],
])('a picture of %s bit/s is sent with %s, from a camera %s wide', (wanted, bitrate, width) => {
  expect(boundedCallVideoBitrate(wanted)).toBe(bitrate);
  expect(callVideoCaptureProfile(wanted).width).toBe(width);
});
