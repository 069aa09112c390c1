/*
 * Compares one text that goes through two secure engines with the bare MLS calls plus the same
 * record writes. Two fixture phones first make a room over a relay in memory; then new engines are
 * set on the disks and secrets of these phones and continue from their state. A first text records
 * what the engines write, and the baseline replays those writes under names of its own.
 */
import { sha512 } from '@noble/hashes/sha2.js';
import { encodeBase64 } from '@/basics/base64';
import { idOf } from '@/basics/numbered-ids.fixture';
import { cipherSuite } from '@/native/secure-engine/cipher-suite';
import { createSecureEngine } from '@/native/secure-engine/engine';
import { createSealedRecords, type SealedRecords } from '@/native/secure-engine/sealed-records';
import { MemoryRelay } from '@/secure/protocol/relay.fixture';
import { SecurePhone } from '@/secure/protocol/secure-phone.fixture';
import { bareMls } from './bare-mls';
import { compare } from './compare';

const TEXT = new Uint8Array(200).fill(65);

const relay = new MemoryRelay();
const phones = ['1', '2'].map(digit => new SecurePhone(relay, digit.repeat(64))) as [SecurePhone, SecurePhone];
const members = [await phones[0].begin(), await phones[1].begin()] as const;
const room = await phones[0].create({ kind: 'group', groupId: '3'.repeat(32) }, [members[1]]);
for (const phone of phones) await phone.synchronize();

/** What the engines write for one text. */
let writes: [records: SealedRecords, place: string, entries: ReadonlyMap<string, Uint8Array | null>][] = [];

const tools = { suite: cipherSuite, sha512, now: Date.now };
const engines = await Promise.all(
  phones.map(async phone => {
    const records = createSealedRecords(phone.disk, phone.secrets);
    // Notes each swap and then really does it, so the engine works as usual while `writes`
    // collects what the baseline must repeat.
    const swap: SealedRecords['swap'] = (place, sealed, entries) => {
      writes.push([records, place, entries]);
      return records.swap(place, sealed, entries);
    };
    const engine = createSecureEngine({ ...tools, records: { ...records, swap } });
    const { instance, revision } = await phone.status();
    return { engine, owner: phone.account, instance, revision };
  }),
);

async function execute(phone: (typeof engines)[number], operation: object, position: object | null): Promise<void> {
  const { engine, owner, instance, revision } = phone;
  const [text, place] = [operation, position].map(value => value && JSON.stringify(value));
  // Each operation names the revision it builds on and answers with the next one. It is kept here,
  // so operations of one phone must run one after the other.
  phone.revision = JSON.parse(await engine.execute(owner, instance, revision, text!, null, place!, null)).revision;
}

/** Everything that waits goes where it has to. */
async function empty({ engine, owner, instance }: (typeof engines)[number], archive: boolean) {
  const waiting = JSON.parse(await engine.pending(owner, instance, archive, null));
  for (const { queueId } of waiting) await engine.acknowledge(owner, instance, queueId, archive, 'published');
  return waiting;
}

let sent = 0;
const [sender, receiver] = engines as [(typeof engines)[number], (typeof engines)[number]];
async function throughEngines(): Promise<void> {
  writes = [];
  sent++;
  await execute(
    sender,
    { op: 'send', conversation: room, id: idOf(sent), payload: encodeBase64(TEXT), notify: true },
    null,
  );
  await empty(sender, true);
  const [job] = await empty(sender, false);
  // The wire goes straight to the receiver without a relay, so its position is counted by hand:
  // the first text has `sent` = 1 and gets seq 2, the next one 3.
  await execute(receiver, { op: 'receive', conversation: room, wire: job.wire }, { room, seq: sent + 1 });
  const [received] = await empty(receiver, true);
  if (received.id !== idOf(sent)) throw new Error('The text got lost');
}

await throughEngines();
/**
 * Keeps the list of this run: `throughEngines` starts a new array each time instead of emptying
 * the old one.
 */
const sameWrites = writes;
// `swap` needs a sealed record to replace, so each place gets a first one under its bare name.
for (const [records, place] of sameWrites) await records.write(`bare ${place}`, TEXT);

const bare = await bareMls({ ...tools, records: sameWrites[0]![0] }, TEXT);

async function bareCalls(): Promise<void> {
  await bare();
  for (const [records, place, entries] of sameWrites) {
    // The prefix keeps the replay from overwriting the records the engines still work with.
    const copies = new Map([...entries].map(([name, bytes]) => [`bare ${name}`, bytes]));
    await records.swap(`bare ${place}`, (await records.sealed(`bare ${place}`))!, copies);
  }
}

await compare('one text sealed and opened, against the bare library with the same writes', {
  wanted: 1 / 1.5,
  baseline: bareCalls,
  candidate: throughEngines,
});
