import { isExactRecord, isRecord } from '@/basics/record-checks';
import { askBeforeLeaving } from '@/platform/app-leaving';
import { files } from '@/platform/files';
import type { ProducerOptions, ProducerRecord, ProductionResult, StreamedVideoPlan } from '../../streaming-video';
import { startEncoder } from './encoder-thread';
import { dropSource, keepSource, keptSource } from './kept-source';
import { createProducer, type Producer } from './producer';
import { openSegmentStore, VIDEOS } from './segment-store';
import { SOURCE_GONE } from './source-folder';
import { forgetSenderKey, keyOf, randomReference } from './transfer-keys';

/** What a later run of the page must know of a video that this one didn't finish. `encoded` once all segments are there. */
type SendRecord = {
  transferId: string;
  /** The transfer that this one begins anew. Until the new one is sent there is only the old message to ask for the video. */
  replaces?: string;
  options: ProducerOptions;
  plan: StreamedVideoPlan;
  encoded?: ProductionResult;
};

type Held = {
  producer: Producer;
  record: Omit<SendRecord, 'transferId'> & { transferId?: string };
  /** "restart" while the record still names the transfer that can't go on. */
  mode: 'resume' | 'restart';
  /** Between `begin` and the key of its transfer. */
  isWaitingForKey?: boolean;
  keeping: AbortController;
  release(): void;
};

const SENDING = `${VIDEOS}sending/`;
const folderOf = (ref: string) => `${SENDING}${ref}/`;
const recordOf = (ref: string) => `${folderOf(ref)}record.json`;

const held = new Map<string, Held>();

export function producerOf(ref: string): Producer {
  return heldOf(ref).producer;
}

function heldOf(ref: string): Held {
  const found = held.get(ref);
  if (!found) throw new Error('The video producer was released');
  return found;
}

async function save(ref: string): Promise<void> {
  const { record } = heldOf(ref);
  if (record.transferId) await files.write(recordOf(ref), JSON.stringify(record));
}

async function bind(ref: string, transferId: string): Promise<void> {
  const found = heldOf(ref);
  const { record, mode } = found;
  if (mode === 'restart' && record.transferId !== transferId) record.replaces = record.transferId;
  record.transferId = transferId;
  found.mode = 'resume';
  found.isWaitingForKey = false;
  await save(ref);
}

async function readSendRecord(ref: string): Promise<SendRecord | undefined> {
  try {
    const record: unknown = JSON.parse(await files.readText(recordOf(ref)));
    if (isExactRecord(record, ['transferId', 'options', 'plan'], ['encoded', 'replaces']) && isRecord(record.plan)) {
      return record as SendRecord;
    }
  } catch {}
  return undefined;
}

type OpenedSource = Awaited<ReturnType<typeof files.open>>;

/** `restarted` is a video that begins anew: its source is kept already. */
export async function openProducer(
  { url, release }: OpenedSource,
  options: ProducerOptions,
  restarted?: { ref: string; transferId: string },
): Promise<ProducerRecord> {
  try {
    const ref = restarted?.ref ?? randomReference();
    const store = await openSegmentStore(folderOf(ref));
    const encoder = await startEncoder(url, options);
    const { plan } = encoder;
    const record: Held['record'] = { transferId: restarted?.transferId, options, plan };
    const keeping = new AbortController();
    const producer = createProducer(plan, store, encoder, undefined, async encoded => {
      record.encoded = encoded;
      // Other segments than those that the old transfer has sent: it can still only begin anew, from the source.
      if (heldOf(ref).mode === 'restart') return;
      await save(ref);
      keeping.abort();
      await dropSource(ref);
    });
    held.set(ref, { producer, record, mode: restarted ? 'restart' : 'resume', keeping, release });
    if (!restarted) {
      // Its message is stored earlier, and a page that goes before the copy or all segments are there takes the video with it.
      const allowLeaving = askBeforeLeaving();
      keeping.signal.addEventListener('abort', allowLeaving);
      keepSource(ref, url, plan.sourceBytes, keeping.signal).then(
        isKept => isKept && allowLeaving(),
        () => {},
      );
    }
    return { producerRef: ref, ...plan };
  } catch (error) {
    release();
    throw error;
  }
}

export function beginProducer(ref: string): void {
  const found = heldOf(ref);
  // One that was begun before and still has none has failed meanwhile.
  for (const other of held.values()) other.isWaitingForKey = false;
  found.isWaitingForKey = true;
  found.producer.begin();
}

/**
 * A video's key comes right after its `begin`, but its transfer starts only once the server answers: a page that goes
 * meanwhile must find the video again.
 */
export async function expectTransfer(transferId: string): Promise<void> {
  const ref = [...held.keys()].find(each => heldOf(each).isWaitingForKey);
  if (ref) await bind(ref, transferId);
}

/** No transfer will ever ask for this video: no key is its own, and after a reload it doesn't go on. */
export async function fragmentOf(ref: string, index: number): Promise<Uint8Array> {
  const found = heldOf(ref);
  if (index === 0) {
    found.isWaitingForKey = false;
    found.keeping.abort();
    void dropSource(ref);
  }
  return found.producer.fragment(index);
}

export async function startProducer(ref: string, transferId: string, keyHandle: string): Promise<void> {
  const key = keyOf(keyHandle);
  if (key.transferId !== transferId) throw new Error('The key belongs to another video');
  const found = heldOf(ref);
  found.producer.start(key);
  found.mode = 'resume';
  delete found.record.replaces;
  await bind(ref, transferId);
}

export async function dropProducer(ref: string, sent: boolean): Promise<void> {
  const found = held.get(ref);
  if (!found) return;
  held.delete(ref);
  found.keeping.abort();
  await found.producer.drop(sent);
  found.release();
  await dropSource(ref);
}

/**
 * What was encoded to its end goes on with the same segments, whatever happened to the page. An encoder can't: then the
 * video begins anew, from the copy of its source. It can be asked for again until it has a new transfer.
 */
export async function resumeProducer(transferId: string): Promise<ProducerRecord> {
  for (const [ref, { producer, record, mode }] of held) {
    if (record.transferId === transferId) return { producerRef: ref, mode, ...producer.plan };
    if (record.replaces === transferId) return { producerRef: ref, mode: 'restart', ...producer.plan };
  }
  for (const { ref, record } of await sendRecords()) {
    const isReplaced = record?.replaces === transferId;
    if (!record || !(record.transferId === transferId || isReplaced) || held.has(ref)) continue;
    const { plan, options, encoded } = record;
    const store = await openSegmentStore(folderOf(ref));
    if (encoded && store.contiguous() === encoded.actualSegments) {
      const producer = createProducer(plan, store, undefined, encoded, async () => {});
      const mode = isReplaced ? 'restart' : 'resume';
      held.set(ref, {
        producer,
        record: { ...record, transferId },
        mode,
        keeping: new AbortController(),
        release() {},
      });
      return { producerRef: ref, mode, ...plan };
    }
    await forgetSenderKey(transferId);
    const source = await keptSource(ref);
    if (!source) {
      await store.remove();
      break;
    }
    await store.clear();
    const url = URL.createObjectURL(source);
    const opened = { url, release: () => URL.revokeObjectURL(url) };
    return { ...(await openProducer(opened, options, { ref, transferId })), mode: 'restart' };
  }
  throw new Error(SOURCE_GONE);
}

/** Of each video that was begun. Without a record nobody will ever ask for it again. */
export async function sendRecords(): Promise<{ ref: string; folder: string; record?: SendRecord }[]> {
  const folders = await files.list(SENDING);
  return Promise.all(
    folders.map(async ({ name, uri }) => ({ ref: name, folder: uri, record: await readSendRecord(name) })),
  );
}

/** Deletes all that is left of a video that was sent, or would have been. */
export async function removeSent(transferId: string): Promise<void> {
  const isOwn = (record?: Held['record']) => record?.transferId === transferId || record?.replaces === transferId;
  for (const [ref, { record }] of held) if (isOwn(record)) await dropProducer(ref, false);
  for (const { ref, folder, record } of await sendRecords()) {
    if (!isOwn(record)) continue;
    await files.remove(folder);
    await dropSource(ref);
  }
  await forgetSenderKey(transferId);
}
