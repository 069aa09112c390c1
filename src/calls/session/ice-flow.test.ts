/*
 * Runs one `IceFlow` over an in-memory connection under fake time and compares what it sends,
 * applies and reports with what is expected. `begin` builds the flow and leaves its connection in
 * a shared variable, through which the helpers then report states and found candidates, while
 * signals of the contact go in by `receive`. What the flow sends lands in `sent`, unless
 * `isOnline` is false, when sending fails. The flow works in queued steps and timers, so a test
 * has to await a call or advance the clock before it reads the outcome.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { IceSignal } from '@/model/calls/ice-signal';
import { type MemoryConnection, peerConnections } from '@/platform/peer-connection.memory';
import { createPeer } from '../devices/peer-configuration';
import { IceFlow } from './ice-flow';

const session = 'a'.repeat(32);
const sdp = (ufrag: string) => `v=0\r\na=ice-ufrag:${ufrag}\r\n`;
/**
 * The number is both the candidate's first field and the end of its address, so `applied` can read
 * the order back. The `raddr` is there to be seen replaced before sending.
 */
const line = (type: string, number = 1) =>
  `candidate:${number} 1 udp 1 10.0.0.${number} 5000 typ ${type} raddr 10.0.0.7 rport 9`;

let connection: MemoryConnection;
let sent: IceSignal[];
let isOnline: boolean;
const status = vi.fn();
const failed = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  // `status` and `failed` are shared by the tests, so calls left from one would be counted in the
  // next.
  vi.clearAllMocks();
  sent = [];
  isOnline = true;
  return () => vi.useRealTimers();
});

/** One side of a call whose descriptions are in place. */
async function begin(isCaller: boolean, { isDirect = true, isHeld = false, isReady = true } = {}): Promise<IceFlow> {
  const call = createPeer({ iceServers: [], iceTransportPolicy: isDirect ? 'all' : 'relay' });
  // Takes the newest connection as the one `createPeer` has just made, so nothing may open another
  // in between.
  connection = peerConnections.at(-1)!;
  const flow = new IceFlow(call, session, isCaller, {
    async send(signal) {
      if (!isOnline) throw new Error('No network');
      sent.push(signal);
    },
    // Succeeds even while `isOnline` is false, so an attempt to restart without a network still
    // counts and still begins a generation.
    refresh: async () => [],
    holdCandidates: isHeld,
    description: (type, text) => ({ type, sdp: text }),
    status,
    failed,
  });
  await connection.setLocalDescription({ type: isCaller ? 'offer' : 'answer', sdp: sdp('own0') });
  if (isCaller) await connection.setRemoteDescription({ type: 'answer', sdp: sdp('theirs0') });
  else connection.remoteDescription = { type: 'offer', sdp: sdp('theirs0') };
  if (isReady) await flow.remoteReady();
  return flow;
}

function become(state: string): void {
  connection.connectionState = state;
  connection.report('connectionstatechange');
}

/**
 * The default name is that of the first path, so after a restart such a candidate is a late one of
 * the old path.
 */
const find = (type: string, number = 1, usernameFragment = 'own0') =>
  connection.report('icecandidate', { candidate: { candidate: line(type, number), sdpMid: '0', usernameFragment } });
const theirs = (sequence: number, generation = 0, ufrag = `theirs${generation}`): IceSignal => ({
  session,
  generation,
  kind: 'candidate',
  sequence,
  ufrag,
  candidate: { candidate: line('host', sequence), sdpMid: '0', sdpMLineIndex: 0 },
});
const kinds = () => sent.map(({ kind, generation }) => `${kind} ${generation}`);
const applied = () => connection.candidates.map(candidate => /^candidate:(\d+)/.exec(candidate!.candidate)![1]);

test("the contact's candidates are applied in their order, once there is what they belong to", async () => {
  const flow = await begin(false, { isReady: false });
  for (const sequence of [3, 1, 0]) await flow.receive(theirs(sequence));
  expect(applied()).toEqual([]);
  await flow.remoteReady();
  expect(applied()).toEqual(['0', '1']);
  // Four generations ahead is one more than the flow accepts, so this signal is dropped without an
  // error.
  await flow.receive(theirs(4, 4));
  connection.addIceCandidate = vi.fn(async () => {}).mockRejectedValueOnce(new Error('Unknown kind of way'));
  // Number 2 closes the gap before 3, which has waited since the start. Applying 2 fails, yet 3 is
  // still tried, hence two calls.
  await flow.receive(theirs(2));
  expect(connection.addIceCandidate).toHaveBeenCalledTimes(2);
});

test('a relayed call tells of relayed ways alone, and not who has asked for them', async () => {
  await begin(true, { isDirect: false });
  for (const type of ['host', 'srflx', 'relay']) find(type);
  await vi.advanceTimersByTimeAsync(0);
  expect(sent).toMatchObject([
    { sequence: 0, candidate: { candidate: expect.stringMatching('typ relay raddr 0.0.0.0') } },
  ]);
});

test('what is held back leaves by the rules that hold when it leaves', async () => {
  const flow = await begin(true, { isHeld: true });
  find('host');
  find('relay', 2);
  await vi.advanceTimersByTimeAsync(0);
  expect(sent).toEqual([]);
  const { getConfiguration, setConfiguration } = connection as unknown as ReturnType<typeof createPeer>;
  // The policy is read when a candidate leaves, not when it is found: the host candidate, held
  // while direct ways were allowed, is dropped now.
  setConfiguration({ ...getConfiguration(), iceTransportPolicy: 'relay' });
  flow.releaseCandidates();
  await vi.advanceTimersByTimeAsync(0);
  expect(JSON.stringify(sent)).toMatch(/^[^ ]+ 1 udp 1 10.0.0.2 5000 typ relay/);
  expect(sent).toHaveLength(1);
});

test('a lost connection gets a new way, of which no old candidate is said to be', async () => {
  const flow = await begin(true);
  become('connected');
  become('disconnected');
  // 1400 ms is just short of the 1500 ms that a disconnected call is given, so coming back now
  // cancels the planned restart.
  await vi.advanceTimersByTimeAsync(1400);
  become('connected');
  await vi.advanceTimersByTimeAsync(2000);
  expect(sent).toEqual([]);

  become('disconnected');
  // The generation is already 1 here, but the local description still names `own0`. Without the
  // check against the replaced name, candidate 9 would go out as one of generation 1.
  connection.createOffer = async () => {
    // The old way is still being looked for.
    find('host', 9);
    return { sdp: sdp('own1') };
  };
  await vi.advanceTimersByTimeAsync(1500);
  find('host', 8);
  find('host', 1, 'own1');
  // Comes before the answer it belongs to, so it waits until `restart-answer` brings the
  // description of generation 1.
  await flow.receive(theirs(0, 1));
  expect(kinds()).toEqual(['restart-offer 1', 'candidate 1']);
  expect(sent[1]).toMatchObject({ sequence: 0, ufrag: 'own1' });
  expect(applied()).toEqual([]);

  await flow.receive({ session, generation: 1, kind: 'restart-answer', sdp: sdp('theirs1') });
  expect(applied()).toEqual(['0']);
  become('connected');
  expect(status.mock.calls.map(([isRecovering]) => isRecovering)).toEqual([false, false, true, false]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(failed).not.toHaveBeenCalled();
});

test('whoever was called asks for a new way, and answers with their part of it', async () => {
  const flow = await begin(false);
  become('connected');
  become('failed');
  await vi.advanceTimersByTimeAsync(0);
  // The request names the generation the call is in, as the caller heeds it only when it equals
  // its own.
  expect(kinds()).toEqual(['restart-request 0']);
  await flow.receive({ session, generation: 1, kind: 'restart-offer', sdp: sdp('theirs1') });
  expect(kinds()).toEqual(['restart-request 0', 'restart-answer 1']);
  become('connected');
  expect(status).toHaveBeenLastCalledWith(false);
});

test('without a network a call waits for 35 seconds, and goes on when the network is back', async () => {
  await begin(true);
  become('connected');
  isOnline = false;
  become('failed');
  await vi.advanceTimersByTimeAsync(12_000);
  expect(failed).not.toHaveBeenCalled();
  isOnline = true;
  await vi.advanceTimersByTimeAsync(1000);
  expect(kinds()).toEqual(['restart-offer 1', 'restart-offer 2']);
  // Attempts start at 0, 10 and 20 seconds; at 30 the limit of three is reached and none follows.
  // The clock now stands at 12 + 1 + 21.9 = 34.9 seconds, just before the deadline at 35.
  await vi.advanceTimersByTimeAsync(21_900);
  expect(kinds()).toHaveLength(3);
  expect(failed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(200);
  expect(failed).toHaveBeenCalledOnce();
});

test('two who hear each other may go on when no signal gets through', async () => {
  const flow = await begin(true);
  become('connected');
  isOnline = false;
  flow.networkChanged();
  // Recovery begins 300 ms after the change and its deadline comes 35 seconds later. The
  // connection still says `connected` then, so the recovery ends well instead of failing.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(failed).not.toHaveBeenCalled();
  expect(status.mock.calls.map(([isRecovering]) => isRecovering)).toEqual([false, true, false]);
});

test('a call that never was connected gives up after three attempts to reach the contact', async () => {
  await begin(true);
  isOnline = false;
  find('host');
  // No `connected` was reported, so `insists` answers false and it is the outbox that gives up.
  // The 35 seconds of a recovery play no part.
  await vi.advanceTimersByTimeAsync(750);
  expect(failed).toHaveBeenCalledOnce();
});
