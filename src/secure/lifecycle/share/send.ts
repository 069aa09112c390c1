/*
 * Turns a chosen text or file into a stored job and later sends that job. Preparing takes a
 * checkpoint from the coordinator, compares the members with those chosen, and persists the job as
 * not complete. Sending compares engine instance, room and members again, uploads the parts of a
 * file that the server does not list, sends the message pinned to the stored checkpoint, and then
 * persists the job as complete. Both close the coordinator they opened, also on failure.
 */
import { areDistinct, isHex, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { decodeBase64 } from '@/core/crypto/codecs';
import {
  assertLargeVideoPolicy,
  ORDINARY_FILE_MAX_BYTES,
  partCount,
  videoUploadMetadata,
} from '@/core/formats/attachment-limits';
import { parseSecureMedia, type SecureMedia, sealSecureMediaPart } from '@/core/formats/secure-media';
import { type Group, parseGroup } from '@/model/messages/groups/group-record';
import { randomBytes } from '@/platform/random';
import type { SecureConversationCoordinator } from '@/secure/protocol/coordinator/coordinator';
import {
  askRelay,
  preparing,
  type SecureShareHost,
  type SecureShareStatus,
  shareCoordinator,
  shareSecureStatus,
} from './host';
import {
  type SecureShareFile,
  type SecureShareJob,
  type SecureShareTarget,
  secureSharePayload,
  secureShareSelection,
} from './job';

const AUDIENCE_CHANGED = 'Sharing audience changed';

/** Fixes who gets what is shared, and keeps it: from then on it can be sent by the share sheet or by the app. */
export async function prepareSecureShare(
  host: SecureShareHost,
  target: SecureShareTarget,
  text: string,
  file: SecureShareFile | undefined,
  status: SecureShareStatus | null,
): Promise<SecureShareJob> {
  // Thrown before an id is drawn or a coordinator is opened, so a chat that is not ready leaves no
  // job behind.
  if (!status?.ready || !status.device || !status.fence || !isHex(status.instance, 32)) throw preparing();
  const { owner, instance } = status;
  const { room } = status.fence;
  const id = await host.random(16);
  const coordinator = shareCoordinator(host, { owner, instance, room, target });
  try {
    // The job carries this checkpoint, and sendSecureShare pins the message to it rather than to a
    // newer one.
    const checkpoint = await coordinator.prepareMedia(room);
    await requireSameMembers(coordinator, target, room);
    const media = file && (await describe(host, file, { id, room, senderDevice: checkpoint.device }));
    // Id, time and checkpoint are fixed once here, so another try sends the same message and not a
    // second one. A text gets neither `file` nor `media`.
    const job: SecureShareJob = {
      ...{ v: 3, owner, instance, room, target, id, time: sharedTime(), text, checkpoint },
      ...(file && media && { file, media }),
      complete: false,
    };
    host.active();
    await host.persist(job);
    return job;
  } finally {
    coordinator.close();
  }
}

async function describe(
  host: SecureShareHost,
  { bytes, digest }: SecureShareFile,
  message: Pick<SecureMedia, 'id' | 'room' | 'senderDevice'>,
): Promise<SecureMedia> {
  // The key is drawn once per file and stored with the job, so parts sealed on a later try use the
  // same key as the earlier ones.
  return parseSecureMedia({
    ...{ v: 3, ...message, bytes, parts: partCount(bytes), digest },
    key: await host.random(32),
  });
}

async function requireSameMembers(
  coordinator: SecureConversationCoordinator,
  target: SecureShareTarget,
  room: string,
): Promise<void> {
  // A peer target has no member list to compare.
  if (target.kind === 'peer') return;
  const { policy } = await coordinator.checkpoint(room);
  const chosen = target.members.map(({ publicKey }) => publicKey);
  const present = new Set(policy.members.map(({ account }) => account));
  // Sorting makes the order irrelevant: chosen [b, a] and present [a, b] both become "a,b". Only
  // accounts count here; epochs are compared in requireSameGroup.
  if (areDistinct(chosen) && `${[...chosen].sort()}` === `${[...present].sort()}`) return;
  throw new Error('Состав общего чата изменился. Отправка остановлена; содержимое сохранено в этом окне.');
}

/** `progress` hears how many parts of the file the server has. A job that fails can be sent again. */
export async function sendSecureShare(
  host: SecureShareHost,
  job: SecureShareJob,
  progress: (done: number, parts: number) => void,
): Promise<void> {
  const { owner, instance, room, target, checkpoint, id } = job;
  const status = await shareSecureStatus(host, owner, target);
  // A job belongs to one engine instance and one room. Any other status, or none, ends the try
  // before a coordinator is opened.
  if (status?.instance !== instance || status.fence?.room !== room) throw preparing();
  const coordinator = shareCoordinator(host, job);
  try {
    if (target.kind === 'group') await requireSameGroup(host, target);
    const present = await coordinator.prepareMedia(room);
    await requireSameMembers(coordinator, target, room);
    if (job.file) {
      const { device, policyDigest } = checkpoint;
      // The media names its sender device, and the parts are posted under the checkpoint's policy,
      // so a file goes no further once either has changed. A text skips this comparison.
      if (present.device !== device || present.policyDigest !== policyDigest) throw new Error(AUDIENCE_CHANGED);
      await upload(host, job, job.file, progress);
    }
    // Reached only after the upload has been committed, so a failed upload does not leave a
    // message without its file.
    await coordinator.sendPinnedMedia(checkpoint, id, secureSharePayload(job), true);
    host.active();
    // If anything above throws, the stored job keeps `complete: false` and can be taken up again.
    await host.persist({ ...job, complete: true });
  } finally {
    coordinator.close();
  }
}

async function requireSameGroup(
  host: SecureShareHost,
  { id, revision, members }: Extract<SecureShareTarget, { readonly kind: 'group' }>,
): Promise<void> {
  const reply = await host.request('/api/groups');
  // A malformed reply counts as an empty list, so the group is not found and sending stops.
  const groups = isRecord(reply) && Array.isArray(reply.groups) ? reply.groups : [];
  const listed = groups.find(group => isRecord(group) && group.id === id);
  const group = listed && parseGroup(listed);
  // Pairs key and epoch, so a member who returns with a new epoch counts as a change: "a:1" is not
  // "a:2".
  const namesOf = (list: Pick<Group, 'members'>['members'] | typeof members) =>
    `${list.map(({ publicKey, epoch }) => `${publicKey}:${epoch}`).sort()}`;
  if (group?.state === 'active' && group.revision === revision && namesOf(group.members) === namesOf(members)) return;
  throw new Error(AUDIENCE_CHANGED);
}

async function upload(
  host: SecureShareHost,
  job: SecureShareJob,
  file: SecureShareFile,
  progress: (done: number, parts: number) => void,
): Promise<void> {
  const { id, room, checkpoint, owner, target } = job;
  const media = parseSecureMedia(job.media);
  const { bytes, digest, parts, senderDevice: device } = media;
  // The media must describe this very job and file; this is settled before the first request.
  if (checkpoint.room !== room || media.id !== id || bytes !== file.bytes || digest !== file.digest) {
    throw new Error('Invalid shared media');
  }
  if (file.kind === 'video' && bytes > ORDINARY_FILE_MAX_BYTES) {
    await assertLargeVideoPolicy(() => host.request('/api/video-file-policy'), bytes);
  }
  // `host.active()` runs before each request, so a long upload asks again for every step.
  const post = (step: string, body: object) => {
    host.active();
    return askRelay(host, job, `files/${step}`, { room, device, id, ...body });
  };
  const { epoch, policyDigest } = checkpoint;
  const begun = await post('start', { epoch, policyDigest, bytes, parts, ...videoUploadMetadata(file.kind) });
  const uploaded: unknown = isRecord(begun) ? begun.uploaded : undefined;
  // With 3 parts the valid indexes are 0 to 2; one index outside fails the whole reply.
  if (!Array.isArray(uploaded) || !uploaded.every(part => isIntegerWithin(part, 0, parts - 1))) {
    throw new Error('Invalid upload response');
  }
  const selection = secureShareSelection(owner, target);
  const cipher = {
    seal: (value: unknown, key: string) => host.seal(value, { key, secureJob: id, target: selection }),
    // Uploading only seals, so opening is refused.
    open: () => Promise.reject(preparing()),
  };
  // If 0 and 2 of 3 parts are uploaded, only 1 is posted, while `progress` still hears 1, 2 and 3.
  // A file that is already committed skips the loop without progress.
  for (let index = 0; index < parts && !(isRecord(begun) && begun.committed === true); index++) {
    if (!uploaded.includes(index)) {
      let box = await host.part(id, index);
      if (!box) {
        box = await sealSecureMediaPart(
          media,
          index,
          decodeBase64(await host.readPart(file.id, index)),
          randomBytes,
          cipher,
        );
        // The sealed part is kept before it is posted. Sealing draws random bytes, so a new try
        // has to post this box again instead of making a different one.
        await host.part(id, index, box);
      }
      await post('part', { index, ...box });
    }
    progress(index + 1, parts);
  }
  await post('commit', {});
}
