/*
 * Publishes a status whose file goes to the server in sealed parts, while its key goes to each
 * viewer through their secure chat. A draft holding the key, the nonces and the viewers is
 * archived first, then the sealed parts, and only then does the upload begin. Publishing and
 * resuming meet in the same upload, which repeats its checks before every request and message. The
 * draft is discarded only after the server has committed and no viewer's message still waits on
 * this device. Cancelling goes through the same archived transfer, which a running upload looks at
 * between its steps.
 */
import { throwIfAborted } from '@/basics/abort';
import { isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { digestFile, hex, unhex } from '@/core/crypto/codecs';
import { type Identity, sameKeys } from '@/core/crypto/identity';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { encryptStoryPart, type SealedStoryPart, type StoryManifest } from '@/core/crypto/story-packets';
import type { Attachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import type { ServerClient } from '@/net/api/client/server-client';
import { randomBytes } from '@/platform/random';
import { secureStoryArchive } from '@/secure/lifecycle/stories/archive';
import { isSecureChatActive } from '@/secure/protocol/chat/active-rule';
import { readEngineStatus } from '@/secure/protocol/chat/engine-status';
import { prepareSecureChat, sendSecureChat } from '@/secure/protocol/chat/sending';
import { secureMessagingSession } from '@/secure/protocol/chat/session';
import { secureChatContext } from '@/secure/protocol/chat/target';
import { SecureConversationError } from '@/secure/protocol/coordinator/error';
import { secureMessaging } from '@/secure/protocol/engine/bridge';
import { isSameRecord } from '@/secure/protocol/journals/profile-records';
import {
  parseSecureStoryManifest,
  type SecureStoryDraft,
  type SecureStoryPeer,
  secureStoryPayload,
} from '@/secure/protocol/records/stories';
import { secureContextKey } from '@/secure/protocol/trust/chat-context';
import type { NewStory, StorySaveProgress } from './publish';

/** For whom, and over which way, a secure status is published. */
export type StoryPublication = {
  readonly identity: Identity;
  readonly client: ServerClient;
  readonly signal?: AbortSignal | undefined;
  report?(phase: StorySaveProgress['phase'], completedBytes?: number): void;
};

export type PublishedStory = { readonly manifest: StoryManifest; readonly parts: readonly SealedStoryPart[] };

const MOST_VIEWERS = 100;
const CHANGED = 'Профиль изменился.';
const UNPROTECTED = 'Защита получателя изменилась. История не опубликована.';

const peerTarget = (peer: string) => ({ kind: 'peer', peer }) as const;
/**
 * Drafts store this key for each viewer; a different result later means that the connection with
 * that viewer has changed.
 */
const contextKeyOf = (owner: string, peer: string) => secureContextKey(secureChatContext(owner, peerTarget(peer)));

/** Fails when the publication was stopped, or the profile isn't the same any more. */
function watch({ identity, signal }: StoryPublication): () => Promise<void> {
  // A copy, so that later changes to the caller's object can't alter what the current profile is
  // compared with.
  const own = { ...identity };
  const profile = leaseProfile(CHANGED);
  return async () => {
    throwIfAborted(signal, 'Отправка приостановлена. Черновик сохранён.');
    if (!sameKeys(await profile.identity(), own)) throw new Error(CHANGED);
  };
}

/**
 * Publishes a status whose key only its viewers' secure chats carry. All that goes out is kept before: the same call, or
 * `resumeSecureStory`, goes on with the very same bytes.
 */
export async function publishSecureStory(
  publication: StoryPublication,
  { story, meta, bytes }: NewStory,
  recipients: readonly string[],
): Promise<PublishedStory> {
  const check = watch(publication);
  const archive = secureStoryArchive();
  const owner = publication.identity.publicKey;
  await check();
  await archive.cleanupDraftTransfers(owner);
  // Repeats are dropped before counting: b, a, b becomes a, b. So 101 names with one repeated
  // still pass as 100.
  const viewers = [...new Set(recipients)].sort();
  if (viewers.length > MOST_VIEWERS || viewers.includes(owner)) {
    throw new Error('Для одной защищённой истории доступно до 100 проверенных контактов.');
  }
  if (story.expiresAt <= sharedTime()) throw new Error('Срок истории истёк.');
  if (!(await isFileOf(meta, bytes))) throw new Error('Проверка файла истории не пройдена.');
  // Every viewer is looked at before a draft is made, so one unconfirmed contact stops the
  // publication without leaving a draft behind.
  for (const peer of viewers) {
    if (await isSecureChatActive(owner, peerTarget(peer))) continue;
    throw new Error('Подтвердите защиту каждого контакта перед публикацией истории.');
  }

  const audience = await audienceOf(owner, viewers, check);
  // A held draft wins over a new one, because a new one would have another random key and other
  // nonces, and thus other sealed bytes under the same id.
  const held = await archive.draft(owner, story.id);
  const draft = held ?? (await archive.saveDraft(owner, newDraft(owner, { story, meta }, audience)));
  const { manifest, peers } = draft;
  // The two peer checks differ on purpose: `viewers` are those asked for, `audience` those whose
  // chats still take messages. With a draft for a and b, b may refuse by now and the draft still
  // holds. Leaving b out of the request fails the first check, and adding c fails the second.
  const isSame =
    isSameRecord([manifest.story, manifest.meta], [story, meta]) &&
    peers.every(({ peer }) => viewers.includes(peer)) &&
    audience.every(({ peer }) => peers.some(known => known.peer === peer));
  if (!isSame) throw new Error('Получатели или содержимое истории изменились. Отмените исходную отправку.');
  if (peers.some(({ peer, contextKey }) => contextKey !== contextKeyOf(owner, peer))) {
    throw new Error('Связь с получателем изменилась. Создайте историю заново.');
  }
  const parts = sealParts(draft, bytes);
  // Must come before the upload: `resumeSecureStory` has no file to seal again and relies on these
  // parts.
  await archive.saveDraftParts(owner, draft, parts);
  return upload(publication, check, draft, parts);
}

async function isFileOf({ bytes: length, digest }: Attachment, bytes: Uint8Array): Promise<boolean> {
  // The length is compared first, which spares hashing a file that can't match.
  return bytes.length === length && (await digestFile(bytes)) === digest;
}

/** The viewers, as they are now. */
async function audienceOf(
  owner: string,
  viewers: readonly string[],
  check: () => Promise<void>,
): Promise<SecureStoryPeer[]> {
  const audience: SecureStoryPeer[] = [];
  for (const peer of viewers) {
    await check();
    const checkpoint = await unlessRefused(async () => {
      const prepared = await prepareSecureChat(owner, peerTarget(peer));
      if (!prepared) throw new Error('Подтвердите защиту каждого получателя истории.');
      return prepared;
    });
    // A viewer who refuses is left out of the draft; any other failure ends the publication.
    if (checkpoint) audience.push({ peer, contextKey: contextKeyOf(owner, peer), checkpoint });
  }
  return audience;
}

/** Nothing for a viewer whose chat takes no more messages: they may have blocked the author, and the others see the status. */
async function unlessRefused<Result>(work: () => Promise<Result>): Promise<Result | undefined> {
  try {
    return await work();
  } catch (failure) {
    // Only this one code counts as a refusal. Other failures are thrown on, or a passing fault
    // would silently cost a viewer the status.
    if (failure instanceof SecureConversationError && failure.code === 'SECURE_DELIVERY_NOT_CONFIRMED')
      return undefined;
    throw failure;
  }
}

function newDraft(
  owner: string,
  { story, meta }: Pick<NewStory, 'story' | 'meta'>,
  peers: readonly SecureStoryPeer[],
): SecureStoryDraft {
  const manifest = parseSecureStoryManifest({ story, meta, key: hex(randomBytes(32)) });
  // All parts share one key, so each needs a nonce of its own. They are kept in the draft to make
  // sealing repeatable.
  const nonces = Array.from({ length: meta.parts }, () => hex(randomBytes(24)));
  return { v: 3, owner, manifest, peers, nonces };
}

/** The same file gives the same parts. */
function sealParts({ manifest, nonces }: SecureStoryDraft, bytes: Uint8Array): SealedStoryPart[] {
  // The number of parts follows from the nonces, and so from `meta.parts`. `subarray` stops at the
  // end of the file: a file of two and a half part lengths gives two full parts and a half one.
  return nonces.map((nonce, part) => {
    const start = part * FILE_PART_BYTES;
    return encryptStoryPart(bytes.subarray(start, start + FILE_PART_BYTES), manifest.key, () => unhex(nonce));
  });
}

async function upload(
  { client, signal, report }: StoryPublication,
  check: () => Promise<void>,
  draft: SecureStoryDraft,
  parts: readonly SealedStoryPart[],
): Promise<PublishedStory> {
  const archive = secureStoryArchive();
  const { owner, manifest, peers } = draft;
  const { story, meta } = manifest;
  const { id, createdAt, expiresAt } = story;
  const { bytes } = meta;
  // Asked again before every step, since the profile, the time or a cancellation can change during
  // any await. A status that expires exactly now counts as expired.
  const live = async () => {
    await check();
    if (expiresAt <= sharedTime()) {
      throw new Error('Срок истории истёк. Сохранённый черновик можно отменить; срок публикации не продлевается.');
    }
    if (await archive.draftTransferCancelled(owner, id)) throw new Error('Отправка этой истории отменена.');
  };
  const post = async (step: string, body: object) => {
    await live();
    return client.storyRequest(`/api/stories/v3/${step}`, { id, ...body }, signal);
  };

  // A resumed draft may be old, and `resumeSecureStory` doesn't look at its viewers, so their
  // chats are checked here before anything leaves.
  for (const { peer, contextKey } of peers) {
    await live();
    const isSame = contextKey === contextKeyOf(owner, peer) && (await isSecureChatActive(owner, peerTarget(peer)));
    if (!isSame) throw new Error(UNPROTECTED);
  }
  // Kept before the first request, because an own status that the server lists without its
  // manifest in the archive can't be opened.
  await archive.saveOwn(owner, manifest);
  client.bindOutboundOwner(owner);
  report?.('uploading');
  // Every viewer's message bears the id of the status; `hasLeft` later finds it in the queue by
  // that id.
  const recipients = peers.map(({ peer, checkpoint }) => ({ peer, messageId: id, ...checkpoint }));
  const begun = await post('files/start', { createdAt, expiresAt, bytes, parts: parts.length, recipients });
  // After a cut that came past the commit, the server already has everything: parts and messages
  // are skipped, and only the confirmation below remains.
  if (!(isRecord(begun) && begun.committed === true)) {
    for (const [part, box] of parts.entries()) {
      await post('files/part', { part, ...box });
      // The last part is usually shorter, so the sum is capped: with two and a half part lengths,
      // the third report gives the file's size, not three lengths.
      report?.('uploading', Math.min((part + 1) * FILE_PART_BYTES, bytes));
    }
    report?.('committing', bytes);
    const message = secureStoryPayload(owner, manifest);
    // The key is sent once all parts are up, but before the commit, so a failed message leaves the
    // status uncommitted.
    for (const { peer, checkpoint } of peers) {
      await live();
      const isSent = await unlessRefused(() => sendSecureChat(owner, peerTarget(peer), id, message, false, checkpoint));
      // `undefined` means that the viewer refuses, and the others go on; only an explicit `false`
      // stops the publication.
      if (isSent === false) throw new Error(UNPROTECTED);
    }
    await post('commit', {});
  }
  await live();
  // On failure the draft stays, so that a later resume can come back to this check.
  if (!(await hasLeft(draft))) {
    throw new Error(
      'История сохранена на сервере; дождитесь подтверждения защищённой очереди. Черновик оставлен для повторной проверки.',
    );
  }
  const transfer = await archive.draftParts(owner, id);
  if (!transfer) throw new Error('Не удалось подтвердить локальную копию истории.');
  // The mark needs the token of the stored transfer, so it has to come before the draft is
  // discarded.
  await archive.markDraftPublished(owner, transfer.token, expiresAt);
  report?.('saved', bytes);
  await archive.discardDraft(owner, id);
  return { manifest, parts };
}

/** Whether no viewer will still get the status from this device alone. */
async function hasLeft({ owner, manifest, peers }: SecureStoryDraft): Promise<boolean> {
  const status = await readEngineStatus(owner);
  if (!status) return false;
  const { coordinator } = await secureMessagingSession(owner);
  for (const { checkpoint } of peers) {
    const { room } = checkpoint;
    const waiting = await secureMessaging.pending(owner, status.instance, false, room);
    // An entry without a `logicalId` is judged by its own id.
    const isWaiting = waiting.some(({ id, logicalId = id }) => logicalId === manifest.story.id);
    // A message waiting in a blocked room doesn't hold the draft back, in keeping with viewers who
    // refuse being passed over.
    if (isWaiting && !coordinator.roomDeliveryStatus(room).blocked) return false;
  }
  return true;
}

/** Goes on with a status after the app was closed: nothing but its draft is needed. */
export async function resumeSecureStory(publication: StoryPublication, id: string): Promise<PublishedStory> {
  const check = watch(publication);
  const archive = secureStoryArchive();
  const owner = publication.identity.publicKey;
  await check();
  const draft = await archive.draft(owner, id);
  // Stays empty both without a draft and without stored parts, so one check covers the two cases.
  const transfer = draft && (await archive.draftParts(owner, id));
  if (!transfer) {
    throw new Error(
      'Исходный файл старого черновика не сохранён полностью. Выберите тот же файл, чтобы завершить сохранение, либо сохраните сведения о недоступных данных отдельно.',
    );
  }
  // The parts were sealed from the draft stored beside them. If that differs from the current
  // draft, they may not fit its key or viewers.
  if (transfer.cancelled || !isSameRecord(transfer.draft, draft)) throw new Error('Черновик изменился или отменён.');
  return upload(publication, check, draft, transfer.parts);
}

/** Keeps the file of a draft whose publication broke off before it was stored whole. */
export async function retainSecureStorySource(identity: Identity, id: string, bytes: Uint8Array): Promise<void> {
  const archive = secureStoryArchive();
  const draft = await archive.draft(identity.publicKey, id);
  if (!draft) throw new Error('Исходный черновик не найден.');
  // Only the very same file, sealed with the stored nonces, gives the parts that the draft stands
  // for.
  if (!(await isFileOf(draft.manifest.meta, bytes))) {
    throw new Error('Это другой файл. Нужен исходный файл черновика без изменения или сжатия.');
  }
  await archive.saveDraftParts(identity.publicKey, draft, sealParts(draft, bytes));
}

/** Takes a status back that is on its way out; its copy stays in the archive. */
export async function cancelSecureStory(publication: StoryPublication, id: string): Promise<void> {
  const check = watch(publication);
  const archive = secureStoryArchive();
  const { identity, client } = publication;
  const owner = identity.publicKey;
  await check();
  // Without a draft there is nothing to take back, and the call ends quietly.
  if (!(await archive.draft(owner, id))) return;
  const transfer = await archive.draftParts(owner, id);
  if (!transfer) throw new Error('Сначала сохраните исходный файл этого черновика полностью. Данные не удалены.');
  // The server is told within the archive's own cancelling step. The check after the request makes
  // the step fail if the profile changed while the answer was on its way.
  await archive.cancelDraftTransfer(owner, transfer.token, async () => {
    await check();
    client.bindOutboundOwner(owner);
    await client.storyRequest('/api/stories/delete', { id });
    await check();
  });
  await archive.discardDraft(owner, id);
}
