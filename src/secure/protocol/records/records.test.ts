/*
 * Exercises the canonical text, the identifiers, the engine's public state, the wire form and the
 * recovery records. The fixtures are sound by themselves, and most refusals spread one of them and
 * change a single thing, so a failure points at one rule. Exact error texts are compared, since
 * they show which checker refused. Some expected values are fixed digests, which hold the
 * derivation itself in place and not just its form.
 */
import { describe, expect, test } from 'vitest';
import { secureContextKey, secureConversationId, secureInitialPeerEpoch } from '../trust/chat-context';
import { secureDeviceFingerprint } from '../trust/device-card';
import { secureCanonical } from './canonical-json';
import { secureId, secureOwner, secureQueueHandle } from './identifiers';
import { securePublic } from './public-state';
import {
  parseSecureInvitationGrant,
  parseSecureProtocolRecoveryIndex,
  parseSecureRecoveryGuard,
  parseSecureRecoveryReceipt,
} from './recovery-records';
import { strictSecureWire } from './wire';

/**
 * The lengths matter more than the digits: 64 suits accounts, keys and digests, 32 suits the ids
 * below. Using one where the other belongs makes a wrong value.
 */
const [one, two] = ['1'.repeat(64), '2'.repeat(64)] as const;
const id = 'b'.repeat(32);

// Sorting by code units puts "10" before "9" and "B" before "a", although a JavaScript object
// itself lists 9 before 10. `JSON.parse` makes `__proto__` an ordinary member, where an object
// literal would set the prototype. Negative zero becomes 0, and a lone surrogate comes out as an
// escape while é stays as it is.
test.each([
  [
    { b: 1, a: [true, null, 'x'], 10: {}, 9: [], B: { d: 1, c: 2 } },
    '{"10":{},"9":[],"B":{"c":2,"d":1},"a":[true,null,"x"],"b":1}',
  ],
  [JSON.parse('{"__proto__":1}'), '{"__proto__":1}'],
  [[1e21, 1e-6, 1e-7, -0, 123456789012345680000], '[1e+21,0.000001,1e-7,0,123456789012345680000]'],
  ['"\\\n\u0001\ud800é', '"\\"\\\\\\n\\u0001\\ud800é"'],
])('the canonical text of %j', (value, text) => {
  expect(secureCanonical(value)).toBe(text);
});

// `JSON.stringify` would drop an undefined member, write null for a hole or NaN, and turn a date
// into text. A date and a byte array fail because their prototypes have another prototype above
// them.
test.each([undefined, { a: undefined }, new Array(1), [Number.NaN], new Date(0), new Uint8Array(1), 1n])(
  'what JSON would lose or change is refused (%#)',
  value => {
    expect(() => secureCanonical(value)).toThrow('INVALID_SECURE_JSON');
  },
);

// The digests are written out because devices must reach the same ones alone: any change to the
// hashed text shows up here, even where the form stays right.
test('identifiers that other devices derive too', async () => {
  expect(await secureQueueHandle('outbox', one, 'a'.repeat(32), id)).toBe('819873e511891520da984096b089dc2e');
  const pairEpoch = secureInitialPeerEpoch([two, one]);
  expect(pairEpoch).toBe('a18b1cc48aab00c301687efdd59e2f5c');
  expect(secureConversationId({ kind: 'group', groupId: '3'.repeat(32) })).toMatch(/^2ad74046d89566a6/);
  const peer = { kind: 'peer', accounts: [two, one], pairEpoch } as const;
  expect(secureConversationId(peer)).toMatch(/^03c9f106d2935781/);
  // The accounts went in as two, one and come out sorted, so both sides of a chat get the same
  // key.
  expect(secureContextKey(peer)).toBe(`p:${one}:${two}:${pairEpoch}`);
  const device = { account: one, accountId: 'a'.repeat(32), device: id, signatureKey: two };
  expect(secureDeviceFingerprint(device)).toMatch(/^82e49573344b8db0/);
  expect(() => secureContextKey({ ...peer, accounts: [one, one] })).toThrow('Не удалось подтвердить');
});

test('forms of identifiers', () => {
  // Nothing is expected in words: a throw would fail the test. Zeros pass, as only the form
  // counts.
  secureId('0'.repeat(32));
  secureOwner(one);
  for (const wrong of ['0'.repeat(31), 'B'.repeat(32), undefined]) {
    expect(() => secureId(wrong)).toThrow('INVALID_SECURE_ID');
  }
  expect(() => secureOwner(one, '0'.repeat(31))).toThrow('INVALID_SECURE_DEVICE');
});

describe('the public state of the engine', () => {
  const device = { account: one, device: id, signatureKey: two };
  const policy = { conversation: one, revision: 1, members: [device], administrators: [id] };
  const checkpoint = { policy, epoch: 1, transcript: one, policyDigest: one };
  const room = { conversation: one, active: true, ...checkpoint };
  const signature = '4'.repeat(128);
  // Expires exactly a week after its creation, 1 + 604,800,000, the last moment that a pool entry
  // may have.
  const card = { v: 3, ...device, accountId: id, keyPackage: 'ab', createdAt: 1, expiresAt: 604_800_001, signature };
  const job = { id, conversation: one, epoch: 1, wire: 'AA==', kind: 'application', recipients: [] };
  // It replaces `signature`, which is also the `oldAnchor` of the replacement below. The two must
  // agree.
  const attempt = { generation: 1, id, replaces: signature };
  const replacement = {
    v: 3,
    conversation: one,
    account: one,
    device: id,
    id,
    oldAnchor: signature,
    oldWireId: id,
    oldWireDigest: one,
    attempt,
    policyDigest: one,
    signature,
  };
  // Without a `kind`, so that both the recovery and the cancellation can spread it and add their
  // own.
  const recovery = { conversation: one, oldWireId: id, oldWireDigest: one };
  const receipt = {
    v: 3,
    id,
    action: 'leave',
    actor: one,
    device: id,
    target: null,
    role: null,
    previous: checkpoint,
    policy: null,
    wireDigest: one,
    signature,
  };
  const message = { conversation: one, sender: device, payload: '', epoch: 1 };
  // Returns a function, since `toThrow` has to make the call itself. The given members come last
  // and so override the sound ones.
  const check = (members: object) => () => securePublic({ operation: 'status', device, ...members }, one);

  test('a full one comes back as it is', () => {
    const state = {
      operation: 'status',
      device,
      policy,
      lifecycle: { state: 'active' },
      groups: Array(64).fill({ ...room, attempt, replacement }),
      deviceCard: card,
      packagePool: [{ ...card, id: one }],
      lifecycleReceipt: receipt,
      outbox: [job, { ...job, kind: 'commit', nextPolicy: policy }],
      inbox: [{ id, message: { ...message, recovered: true } }],
      recovery: { ...recovery, kind: 'welcome', previousAnchor: signature, newAnchor: signature, attempt },
      cancellation: {
        v: 3,
        ...recovery,
        account: one,
        device: id,
        id,
        kind: 'commit',
        signature,
      },
    };
    // By identity: the check returns its argument and no copy.
    expect(securePublic(state, one)).toBe(state);
    expect(check({ policy: null })).not.toThrow();
  });

  // Among the rows are a 65th room, an expiry one millisecond past the week and the same pool id
  // twice. A row without a second item expects the general failure. The last two reach checkers
  // with errors of their own: `one` has 64 digits where an id has 32, and the attempt no longer
  // replaces the old anchor.
  test.each([
    [{ more: 1 }],
    [{ device: { ...device, account: two } }],
    [{ groups: Array(65).fill(room) }],
    [{ groups: [{ ...room, policy: null }] }],
    [{ packagePool: [{ ...card, id: one, expiresAt: 604_800_002 }] }],
    [{ packagePool: Array(2).fill({ ...card, id: one }) }],
    [{ lifecycleReceipt: { ...receipt, target: undefined } }],
    [{ outbox: [{ ...job, kind: 'commit' }] }],
    [{ outbox: [{ ...job, nextPolicy: policy }] }],
    [{ outbox: [{ ...job, kind: 'welcome', logicalId: id }] }],
    [{ inbox: [{ id, message: { ...message, recovered: false } }] }],
    [{ recovery: { ...recovery, kind: 'application', logicalId: id, attempt } }],
    [{ pendingCommit: one }, 'INVALID_SECURE_ID'],
    [{ replacement: { ...replacement, oldAnchor: '5'.repeat(128) } }, 'INVALID_SECURE_RECOVERY'],
  ])('one wrong member refuses it (%#)', (members, failure = 'INVALID_SECURE_PUBLIC') => {
    expect(check(members)).toThrow(failure);
  });
});

// `QR==` would decode to the same byte 65 as `QQ==`, as they differ only in unused bits, so a
// loose decoder would allow two texts for one wire. The last one is well-formed base64 of
// 1,572,867 bytes, refused for its length.
test('a wire has one form', () => {
  expect(strictSecureWire('QQ==')).toEqual(Uint8Array.of(65));
  for (const wrong of ['', 'QQ', 'QR==', 'Q Q=', 'A'.repeat(2_097_156)]) {
    expect(() => strictSecureWire(wrong)).toThrow('INVALID_SECURE_RECOVERY');
  }
});

describe('records of a recovery', () => {
  const anchor = '5'.repeat(128);
  const attempt = { generation: 1, id, replaces: anchor };
  const old = { operation: id, oldQueueId: id, oldWireDigest: one, epoch: 1, policyDigest: one };
  const receipt = {
    v: 3,
    owner: one,
    instance: id,
    kind: 'application',
    room: one,
    device: id,
    oldWireId: id,
    oldEpoch: 1,
    disposition: 'retired',
    logicalId: id,
    ...old,
  };
  // Takes the logical id out: an application receipt must have it, a welcome must not.
  const { logicalId, ...bare } = receipt;
  const next = { newQueueId: id, newWireId: id, newWireDigest: one };
  // Still lacks its attempt, so it serves as a wrong value itself and becomes sound once one is
  // added.
  const replaced = {
    ...bare,
    ...next,
    kind: 'welcome',
    disposition: 'superseded',
    previousAnchor: anchor,
    newAnchor: anchor,
  };
  const grant = {
    ok: true,
    room: one,
    operation: id,
    grant: one,
    oldAnchor: anchor,
    attempt,
    policyDigest: one,
    duplicate: false,
  };
  const guard = { v: 3, kind: 'application', ...old };
  // Has the largest size of one record. Ten make 62,914,560 bytes and fit into 67,108,864, eleven
  // make 69,206,016 and don't.
  const row = { id: `${id}:${id}`, digest: one, bytes: 6_291_456, ready: true };
  // The padded position keeps the ids distinct, so only the limits can refuse these lists. With
  // one byte each, 1001 rows break the row limit alone.
  const rows = (count: number, change = {}) =>
    Array.from({ length: count }, (_, at) => ({ ...row, id: `${id}:${String(at).padStart(32, '0')}`, ...change }));

  test.each<[(value: unknown, owner?: string) => unknown, object, object[]]>([
    [
      parseSecureRecoveryReceipt,
      receipt,
      [
        { ...receipt, newWireId: id },
        { ...receipt, attempt },
        { ...bare },
        { ...receipt, kind: 'commit' },
        { ...receipt, owner: two },
      ],
    ],
    [
      parseSecureRecoveryReceipt,
      { ...replaced, attempt },
      [replaced, { ...replaced, attempt, kind: 'commit' }, { ...replaced, attempt, newWireDigest: undefined }],
    ],
    [
      parseSecureInvitationGrant,
      grant,
      [
        { ...grant, oldAnchor: '6'.repeat(128) },
        { ...grant, ok: 1 },
      ],
    ],
    [
      parseSecureRecoveryGuard,
      { ...guard, kind: 'welcome', grant },
      [
        { ...guard, grant },
        { ...guard, epoch: 0 },
      ],
    ],
    [
      parseSecureProtocolRecoveryIndex,
      { v: 3, rows: rows(10) },
      [
        { v: 3, rows: rows(11) },
        { v: 3, rows: rows(1001, { bytes: 1 }) },
        { v: 3, rows: [row, row] },
      ],
    ],
  ])('%o', (parse, sound, wrong) => {
    // Every parser gets the owner, and those that take a single argument ignore it. Compared by
    // content, as some parsers build a new object.
    expect(parse(sound, one)).toEqual(sound);
    for (const value of wrong) expect(() => parse(value, one)).toThrow('INVALID_SECURE_RECOVERY');
  });
});
