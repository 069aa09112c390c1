/*
 * Checks how raw readings of a connection become figures, and what is done with them: the state of
 * the way, the picture samples, the bytes sent, the record of a call and the bitrate of the voice.
 * The helpers build the smallest entries that still refer to each other by id, and the tests feed
 * them in sequence, since most results depend on the reading before.
 */
import { expect, test, vi } from 'vitest';
import type { UnknownRecord } from '@/basics/record-checks';
import { openPeerConnection, peerConnections } from '@/platform/peer-connection.memory';
import { beginCallDiagnostic, clearCallDiagnostics, exportCallDiagnostics } from './diagnostics';
import { LinkFeedback } from './link-feedback';
import { MediaTraffic } from './traffic';
import { VideoLinkStats } from './video-statistics';
import { VoiceQualityController } from './voice-controller';

/**
 * `remoteId` names the entry that `report` builds, which ties the other side's loss to this
 * stream.
 */
const voice = (bytesSent = 0) => ({ type: 'outbound-rtp', id: 'voice', kind: 'audio', remoteId: 'report', bytesSent });
const report = (reportsReceived: number, fractionLost = 0) => ({
  type: 'remote-inbound-rtp',
  id: 'report',
  kind: 'audio',
  reportsReceived,
  fractionLost,
  roundTripTime: 0.05,
});
const path = (id: string, bytesSent: number) => [
  { type: 'transport', id: 'transport', selectedCandidatePairId: id },
  { type: 'candidate-pair', id, bytesSent, availableOutgoingBitrate: 500_000, currentRoundTripTime: 0.1 },
];

test('only what was measured anew tells how the way is', () => {
  const feedback = new LinkFeedback();
  const read = (...entries: UnknownRecord[]) => feedback.read([voice(), ...entries]);
  expect(read(report(1, 0.2))).toEqual({ link: { loss: 0.2, rtt: 0.05 }, fresh: true, reset: true });
  // `reportsReceived` is still 1, so the same loss isn't told twice.
  expect(read(report(1, 0.2))).toEqual({ link: {}, fresh: false, reset: false });
  // A path shows up for the first time, hence the reset. Its round trip of 0.1 is taken over the
  // 0.05 of the report.
  expect(read(report(2), ...path('a', 1))).toEqual({
    link: { loss: 0, rtt: 0.1, capacity: 500_000 },
    fresh: true,
    reset: true,
  });
  // No new report, so no loss; but the pair has sent more bytes, so its own values count as new.
  expect(read(report(2), ...path('a', 2)).link).toEqual({ rtt: 0.1, capacity: 500_000 });
  expect(read(report(2), ...path('b', 2)).reset).toBe(true);
  expect(feedback.read([])).toEqual({ link: {}, fresh: false, reset: false });
});

test('a picture is measured between two readings of the same codec', () => {
  const stats = new VideoLinkStats();
  const read = (timestamp: number, bytesSent: number, codecId = 'vp8') =>
    stats.read([
      { type: 'codec', id: 'vp8', mimeType: 'video/vp8' },
      { type: 'codec', id: 'rtx', mimeType: 'video/rtx' },
      { type: 'outbound-rtp', id: 'picture', kind: 'video', timestamp, bytesSent, codecId, frameWidth: 640 },
      { type: 'outbound-rtp', id: 'repair', kind: 'video', timestamp, bytesSent: 9e9, codecId: 'rtx' },
    ]);
  expect(read(0, 0)).toEqual({ sendCodec: 'video/VP8', sendWidth: 640 });
  // 125_000 bytes in 1000 ms are 1_000_000 bits a second, or 1000 kbit/s.
  expect(read(1000, 125_000)).toEqual({ sendCodec: 'video/VP8', sendWidth: 640, sendKbps: 1000 });
  // The same time and codec again mean that nothing was measured since.
  expect(read(1000, 125_000)).toBeUndefined();
  // A codec without an entry of its own has no name, and the change of codec leaves no earlier
  // count to take a rate from. The width needs neither.
  expect(read(2000, 250_000, 'unknown')).toEqual({ sendWidth: 640 });
});

test('a counter that begins anew adds what it has counted since', () => {
  const traffic = new MediaTraffic();
  const read = (bytes: number) => traffic.read([voice(bytes)]).audio;
  // 100, then 50 more, then a counter that fell to 30 and so adds all of its 30: 180.
  expect([100, 150, 30].map(read)).toEqual([100, 150, 180]);
});

test('the record of a call keeps its newest states and samples, until it is closed', () => {
  clearCallDiagnostics();
  let now = 0;
  const calls = () => JSON.parse(exportCallDiagnostics()).calls;
  const call = beginCallDiagnostic(() => now);
  // The repeated state is kept once, and the third one isn't in the record at all.
  for (const state of ['connected', 'connected', 'video-network-pause-unavailable', 'closed']) call.state(state);
  // Far more than a day, to show that times are cut off at 86_400_000 ms.
  now = 1e9;
  // A negative loss is dropped, while a zero and a `false` are values and stay.
  call.sample({ sendKbps: 1.23456, loss: -1, rttMs: 0, outgoingFlow: false });
  call.videoSample({});
  call.close();
  call.state('new');
  expect(calls()).toEqual([
    {
      durationMs: 86_400_000,
      events: [
        { atMs: 0, state: 'connected' },
        { atMs: 0, state: 'closed' },
      ],
      samples: [{ atMs: 86_400_000, sendKbps: 1.2346, rttMs: 0, outgoingFlow: false }],
    },
  ]);
  // Sixteen newer calls push out the one above, so the first that is left has no events.
  for (let count = 0; count < 16; count++) beginCallDiagnostic();
  expect(calls()).toHaveLength(16);
  expect(calls()[0].events).toEqual([]);
});

test('the sender is held to the chosen rate, and a refusal is told', async () => {
  vi.useFakeTimers();
  const connection = openPeerConnection({ iceServers: [], iceTransportPolicy: 'all' });
  const { sender } = connection.addTransceiver('audio', { direction: 'sendrecv' });
  const told = vi.fn();
  const observeVideo = vi.fn();
  const controller = new VoiceQualityController({
    connection,
    sender,
    mode: 'auto',
    report: told,
    readStats: () => connection.getStats(),
    sample() {},
    videoSample() {},
    observeVideo,
  });
  const rate = () => sender.getParameters().encodings[0]!.maxBitrate;
  controller.start();
  await vi.advanceTimersByTimeAsync(0);
  expect(rate()).toBe(48_000);
  // A loss of 0.2 counts as congested, so the voice goes one rate down, from 48 to 40.
  peerConnections.at(-1)!.statistics = [voice(), report(1, 0.2)];
  await vi.advanceTimersByTimeAsync(3000);
  expect(rate()).toBe(40_000);
  // The picture is told 48, the rate from before that step.
  expect(observeVideo).toHaveBeenLastCalledWith(expect.objectContaining({ loss: 0.2, fresh: true }), 48);
  // Resolves without changing anything, so the refusal shows only when the parameters are read
  // back: 64 was wanted, 40 is still there.
  sender.setParameters = async () => {};
  controller.select('excellent');
  await vi.advanceTimersByTimeAsync(0);
  expect(told).toHaveBeenLastCalledWith({
    mode: 'excellent',
    target: 64,
    applied: 40,
    error: 'Браузер не применил выбранный битрейт. Звонок продолжается с прежними параметрами.',
  });
  // Neither further rounds nor closing may tell the same refusal again, and closing must leave no
  // timer behind.
  const count = told.mock.calls.length;
  await vi.advanceTimersByTimeAsync(9000);
  controller.close();
  await vi.advanceTimersByTimeAsync(9000);
  expect(told).toHaveBeenCalledTimes(count);
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});
