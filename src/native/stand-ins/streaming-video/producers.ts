import { isExactRecord, isRecord } from '@/basics/record-checks';
import { files } from '@/platform/files';
import type { ProducerOptions, ProducerRecord, ProductionResult, StreamedVideoPlan } from '../../streaming-video';
import { startEncoder } from './encoder-thread';
import { dropSource, keepSource, keptSource } from './kept-source';
import { createProducer, type Producer } from './producer';
import { openSegmentStore, VIDEOS } from './segment-store';
import { forgetSenderKey, keyOf, randomReference } from './transfer-keys';

/** What a later run of the page must know of a video that this one didn't finish. `encoded` once all segments are there. */
type SendRecord = {
  transferId: string;
  options: ProducerOptions;
  plan: StreamedVideoPlan;
  encoded?: ProductionResult;
};

type Held = { producer: Producer; record: Omit<SendRecord, 'transferId'>; keeping: AbortController; release(): void };

export const SENDING = `${VIDEOS}sending/`;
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
  const { producer, record } = heldOf(ref);
  if (producer.transferId)
    await files.write(recordOf(ref), JSON.stringify({ transferId: producer.transferId, ...record }));
}

export async function readSendRecord(ref: string): Promise<SendRecord | undefined> {
  try {
    const record: unknown = JSON.parse(await files.readText(recordOf(ref)));
    if (isExactRecord(record, ['transferId', 'options', 'plan'], ['encoded']) && isRecord(record.plan)) {
      return record as SendRecord;
    }
  } catch {}
  return undefined;
}

type OpenedSource = Awaited<ReturnType<typeof files.open>>;

/** `ref` is given for a video whose source is kept already. */
export async function openProducer(
  { url, release }: OpenedSource,
  options: ProducerOptions,
  ref?: string,
): Promise<ProducerRecord> {
  try {
    const encoder = await startEncoder(url, options);
    const { plan } = encoder;
    const own = ref ?? randomReference();
    const keeping = new AbortController();
    if (!ref) void keepSource(own, url, plan.sourceBytes, keeping.signal).catch(() => {});
    const record: Held['record'] = { options, plan };
    const producer = createProducer(plan, await openSegmentStore(folderOf(own)), encoder, undefined, async encoded => {
      record.encoded = encoded;
      await save(own);
      keeping.abort();
      await dropSource(own);
    });
    held.set(own, { producer, record, keeping, release });
    return { producerRef: own, ...plan };
  } catch (error) {
    release();
    throw error;
  }
}

export async function startProducer(ref: string, transferId: string, keyHandle: string): Promise<void> {
  const key = keyOf(keyHandle);
  if (key.transferId !== transferId) throw new Error('The key belongs to another video');
  producerOf(ref).start(key);
  await save(ref);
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
 * video begins anew, from the copy of its source.
 */
export async function resumeProducer(transferId: string): Promise<ProducerRecord> {
  for (const [ref, { producer }] of held) {
    if (producer.transferId === transferId) return { producerRef: ref, mode: 'resume', ...producer.plan };
  }
  for (const { name: ref } of await files.list(SENDING)) {
    const record = held.has(ref) ? undefined : await readSendRecord(ref);
    if (record?.transferId !== transferId) continue;
    const { plan, options, encoded } = record;
    const store = await openSegmentStore(folderOf(ref));
    if (encoded && store.contiguous() === encoded.actualSegments) {
      const producer = createProducer(plan, store, undefined, encoded, async () => {});
      held.set(ref, { producer, record: { plan, options, encoded }, keeping: new AbortController(), release() {} });
      return { producerRef: ref, mode: 'resume', ...plan };
    }
    await store.remove();
    await forgetSenderKey(transferId);
    const source = await keptSource(ref);
    if (!source) break;
    const url = URL.createObjectURL(source);
    return { ...(await openProducer({ url, release: () => URL.revokeObjectURL(url) }, options, ref)), mode: 'restart' };
  }
  throw new Error('Исходное видео больше не хранится. Выберите его ещё раз.');
}
