/*
 * Takes over what the system's share sheet has left for a profile and puts it into the chats,
 * first the videos that were already sent, then the waiting jobs. Videos are read page by page and
 * marked as imported one at a time; jobs are handed to their chat together with the bytes of their
 * file, and removed afterwards. `isCurrent` is asked again after the waits in between, so that a
 * run stops once its hub is no longer the one in use. Since a record is marked or removed only
 * after its import, a run that breaks off leaves it for the next.
 */
import { isHex, isIntegerWithin, isOneOf, isRecord } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import type { GroupShareJob } from '@/chat/groups/files/share-import';
import type { SealedPartReader } from '@/chat/media/transfer/part-exchange';
import type { PersonalShareJob } from '@/chat/personal/media/outgoing/share-import';
import {
  importSystemShareMediaV2,
  parseSystemShareMediaV2Completion,
} from '@/chat/personal/media/outgoing/shared-video';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { decodeBase64 } from '@/core/crypto/codecs';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { attachmentMaxBytes } from '@/core/formats/attachment-limits';
import type { SystemShareModule } from '@/native/system-share';
import { chatOfTarget, type ForwardTarget } from '@/screens/actions/forward/forward-targets';
import type { SecureShareJob } from '@/secure/lifecycle/share/job';
import { resumeSecureShareJob } from '@/secure/protocol/chat/share-job';

/**
 * A longer list counts as unreadable: `parseList` gives nothing for it, and no job of that run is
 * imported.
 */
const MOST_JOBS = 200;
const PAGE = 100;
/**
 * With 100 videos to a page, one run looks at 10,000 at most.
 */
const MOST_PAGES = 100;
const PART_BYTES = 262_144;

/** The file of a job, read in parts; nothing for a job without one. */
export async function sharedBytes(
  native: SystemShareModule,
  { id, owner, file }: { id: string; owner: string; file?: unknown },
): Promise<Uint8Array | undefined> {
  if (file === undefined) return undefined;
  const wrong = new Error('Invalid shared file');
  if (!isRecord(file) || !isOneOf(file.kind, ['image', 'video', 'file'] as const)) throw wrong;
  const { kind, bytes: size } = file;
  // The size comes from the job, so it is held to the limit of its kind before that much memory is
  // taken.
  if (!isIntegerWithin(size, 0, attachmentMaxBytes(kind))) throw wrong;
  const bytes = new Uint8Array(size);
  // For 262,149 bytes this asks for part 0 at 0 and part 1 at 262,144, and the second must have
  // exactly 5 bytes. A size of 0 asks for nothing and gives an empty array, unlike the undefined
  // of a job without a file.
  for (let at = 0; at < size; at += PART_BYTES) {
    const text = await native.readPart(owner, id, at / PART_BYTES);
    if (text === null) throw new Error('Shared file unavailable');
    const part = decodeBase64(text);
    if (part.length !== Math.min(PART_BYTES, size - at)) throw wrong;
    bytes.set(part, at);
  }
  return bytes;
}

/** Brings what the system's share sheet has sealed or sent into the chats. Each run follows the one before it. */
export function createShareImport(native: SystemShareModule) {
  const queue = createSerialQueue();

  /** False when the run ended before it was through. */
  async function importVideos(hub: Messenger, isCurrent: () => boolean, failed: () => void): Promise<boolean> {
    const { mediaV2Completions, markMediaV2Imported } = native;
    // A native module may lack these two methods. That counts as being through, so the jobs still
    // get their turn.
    if (!mediaV2Completions || !markMediaV2Imported) return true;
    const owner = hub.publicKey!;
    let cursor = '';
    for (let page = 0; page < MOST_PAGES; page++) {
      if (!isCurrent()) return false;
      const videos = parseList(await mediaV2Completions.call(native, owner, cursor), PAGE);
      if (!videos) throw new Error('Повреждена очередь системного видео.');
      for (const raw of videos) {
        if (!isCurrent()) return false;
        // Each video fails by itself: it stays unmarked and asks for another run, while those
        // after it are still tried.
        try {
          const { fileId, target, transferId, final } = parseSystemShareMediaV2Completion(raw, owner);
          const dialog = hub.dialogs.get(target.id);
          if (!dialog?.initialized) throw new Error('No chat');
          await importSystemShareMediaV2(dialog.conversation, raw);
          if (!isCurrent()) return false;
          await markMediaV2Imported.call(native, owner, fileId, target.id, transferId, final.digest);
        } catch {
          failed();
        }
      }
      // A short page is the last. After exactly 100 videos one more page is asked for, which may
      // be empty.
      if (videos.length < PAGE) return true;
      const last = videos.at(-1);
      const target = isRecord(last) ? last.target : undefined;
      // The next page begins after the last record of this one, even if that record could not be
      // imported. Without a proper file id and target there is no cursor, and the paging ends with
      // an error.
      if (!isRecord(last) || !isHex(last.fileId, 32) || !isRecord(target) || !isHex(target.id, 64)) {
        throw new Error('Повреждена страница системного видео.');
      }
      cursor = `${last.fileId}:${target.id}`;
    }
    // Every page was full, so more may be waiting: another run is asked for, but the jobs need not
    // wait for it.
    failed();
    return true;
  }

  async function importJobs(hub: Messenger, isCurrent: () => boolean): Promise<void> {
    const owner = hub.publicKey!;
    for (const job of parseList(await native.jobs(owner), MOST_JOBS) ?? []) {
      if (!isCurrent()) return;
      if (isSecureJob(job, owner)) {
        const bytes = job.complete ? undefined : await sharedBytes(native, job);
        if (!isCurrent()) return;
        await resumeSecureShareJob(job, bytes);
        if (!isCurrent()) return;
        // Removed only after the job was taken over: if that throws, it is still there for the
        // next run.
        await native.remove(owner, job.id);
      }
      // A job of version 3 that was dealt with above also comes by here, and is passed over
      // because this check wants version 1.
      if (!isJob(job, owner)) continue;
      const chat: ShareTaker | undefined = chatOfTarget(job.target, hub);
      // A job whose chat is not found stays where it is and does not hold back the others.
      if (!chat) continue;
      // What a group has already comes back from the server.
      const isComplete = job.target.kind === 'group' && job.complete;
      const bytes = isComplete ? undefined : await sharedBytes(native, job);
      if (!isCurrent()) return;
      // The chat fetches sealed parts through this when it needs them; a part that is not there
      // comes as undefined.
      await chat.importSystemShare(job, bytes, async index => {
        const text = await native.wirePart(owner, job.id, index);
        return text ? (JSON.parse(text) as SealedBox) : undefined;
      });
      if (!isCurrent()) return;
      await native.remove(owner, job.id);
    }
  }

  return {
    /**
     * Imports all that waits for the hub's profile after `ready`. What fails waits for the next run; resolves with true when one
     * is to follow by itself.
     */
    run: (hub: Messenger, isCurrent: () => boolean, ready: () => Promise<unknown>) =>
      queue.run('', async () => {
        let isLeft = false;
        await ready();
        if (!isCurrent()) return false;
        const failed = () => {
          isLeft = true;
        };
        // An error in the paging itself asks for another run and still lets the jobs go ahead.
        // Only a run that is no longer current gives false here and skips them.
        const isThrough = await importVideos(hub, isCurrent, failed).catch(() => {
          failed();
          return true;
        });
        // A job that fails holds those behind it back: they come in order.
        if (isThrough) await importJobs(hub, isCurrent).catch(() => {});
        // Only videos set this. A job that failed stays in the native list, but does not call for
        // a run by itself.
        return isLeft;
      }),
  };
}

/**
 * Text that is not JSON throws; a value that is no list, or too long a list, gives undefined, and
 * the callers treat that differently.
 */
function parseList(text: string, most: number): unknown[] | undefined {
  const list: unknown = JSON.parse(text);
  return Array.isArray(list) && list.length <= most ? list : undefined;
}

/** What the share sheet has sealed for a contact or a group: the chat checks that it is for it. */
type Job = PersonalShareJob & GroupShareJob & { readonly target: Pick<ForwardTarget, 'kind'>; readonly file?: unknown };
type ShareTaker = {
  importSystemShare(job: Job, bytes: Uint8Array | undefined, readPart: SealedPartReader): Promise<void>;
};

function isSecureJob(job: unknown, owner: string): job is SecureShareJob {
  return isRecord(job) && job.owner === owner && job.v === 3 && isHex(job.id, 32) && isRecord(job.target);
}

function isJob(job: unknown, owner: string): job is Job {
  if (!isRecord(job) || job.owner !== owner || job.v !== 1 || !isHex(job.id, 32)) return false;
  return isRecord(job.target) && isOneOf(job.target.kind, ['peer', 'group'] as const);
}
