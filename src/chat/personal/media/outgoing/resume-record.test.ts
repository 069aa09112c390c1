/*
 * Checks that a resume record comes back from local storage as it was saved, and that a damaged or
 * contradictory one is refused. Each case builds a sound record for a new chat, saves it with some
 * fields replaced and loads it by its transfer id. Saving doesn't validate the record it is given,
 * so a bad one gets stored and the failure shows only at loading.
 */
import { beforeEach, expect, test } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import { ID, plan } from '../../../media/streaming/transfer.fixture';
import { mediaV2PairEpoch } from '../../../media/transfer/transfer-guard';
import { newChat } from '../../conversation/conversation.fixture';
import { loadMediaV2Resume, type MediaV2OutgoingResume, saveMediaV2Resume } from './resume-record';

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

async function start() {
  const { chat, identity, friend } = await newChat();
  const checkpoint = { protocol: 'pair-v2', epoch: mediaV2PairEpoch(chat) } as const;
  const address = {
    v: 2,
    id: ID,
    sender: identity.publicKey,
    recipient: friend.key,
    kind: 'video',
    checkpoint,
  } as const;
  // A final manifest carries actual counts in place of these two reservations. The remaining facts
  // must agree with the open manifest: a changed `durationMs` alone is refused below.
  const { reservedBytes, maxSegments, ...facts } = plan;
  const record: MediaV2OutgoingResume = {
    v: 1,
    time: 1,
    manifest: { ...address, ...plan },
    attachment: mediaV2ProvisionalAttachment(plan),
    options: {},
    box: { nonce: 'a'.repeat(48), ciphertext: 'b'.repeat(32) },
  };
  const final = { ...address, ...facts, actualBytes: 9, actualSegments: 2, digest: 'd'.repeat(64) };
  return { chat, record, final };
}

test('a record is read as it was stored', async () => {
  const { chat, record, final } = await start();
  // Each save replaces the whole record. So `cancelled` in the third round doesn't meet the
  // `final` of the second, a pair that loading would refuse.
  for (const more of [{}, { final, finalBox: record.box }, { cancelled: true as const }]) {
    await saveMediaV2Resume(chat, { ...record, ...more });
    expect(await loadMediaV2Resume(chat, ID)).toEqual({ ...record, ...more });
  }
});

type Started = Awaited<ReturnType<typeof start>>;

// Each change is laid over the sound record one level deep, so nested objects are spread to keep
// their other fields. The loader stops at the first broken rule: the last case needs a sound
// `final` to get as far as the cancellation marks.
test.each<[string, (started: Started) => object]>([
  ['Повреждена очередь потокового видео.', () => ({ time: 0 })],
  ['Повреждена очередь потокового видео.', ({ record }) => ({ box: { ...record.box, nonce: 'a' } })],
  [
    'Очередь потокового видео относится к другой беседе.',
    ({ record }) => ({ manifest: { ...record.manifest, recipient: 'f'.repeat(64) } }),
  ],
  [
    'Очередь потокового видео относится к другой беседе.',
    ({ record }) => ({ attachment: { ...record.attachment, name: 'other.mp4' } }),
  ],
  ['Итог очереди относится к другому видео.', ({ final }) => ({ final: { ...final, durationMs: 1 } })],
  ['Итог очереди относится к другому видео.', ({ final }) => ({ final: { ...final, actualSegments: 301 } })],
  ['Итог очереди потокового видео отсутствует.', ({ record }) => ({ finalBox: record.box })],
  ['Противоречивое состояние отмены потокового видео.', () => ({ terminalCancelPending: true, cancelled: true })],
  ['Противоречивое состояние отмены потокового видео.', ({ final }) => ({ final, cancelled: true })],
])('%s (%#)', async (failure, change) => {
  const started = await start();
  const { chat, record } = started;
  await saveMediaV2Resume(chat, { ...record, ...change(started) });
  await expect(loadMediaV2Resume(chat, ID)).rejects.toThrow(failure);
});
