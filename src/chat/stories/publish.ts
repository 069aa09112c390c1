import { throwIfAborted } from '@/basics/abort';
import { giveWay } from '@/basics/pause';
import { isRecord } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { encryptStoryPart, type SealedStoryPart, type StoryManifest, wrapStory } from '@/core/crypto/story-packets';
import type { Attachment } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import type { StatusStory } from '@/core/formats/special-content';
import { failureText } from '@/core/i18n/failure-text';
import { writeStoryPartCache } from '@/core/storage/cache/story-parts';
import type { AttachmentProgress } from '@/core/storage/media/attachment-jobs';
import { listContacts } from '@/model/contacts/contact-list';
import { randomBytes } from '@/platform/random';
import { secureStoryArchive } from '@/secure/lifecycle/stories/archive';
import { isSecureChatActive } from '@/secure/protocol/chat/active-rule';
import type { SecureStoryDraft } from '@/secure/protocol/records/stories';
import { createStoryPreview } from '../media/prepare/posters';
import type { Messenger } from '../personal/messenger/messenger';
import { feedOf, type StoryFeed } from './feed';
import { refreshServerStories } from './refresh';
import { deleteServerStory } from './removals';
import { cancelSecureStory, publishSecureStory, type StoryPublication } from './secure-publisher';
import { secureStoriesRequired } from './secure-stories';

/** A photo or video that is ready to leave. */
export type NewStory = { story: StatusStory; meta: Attachment; bytes: Uint8Array };

export type StorySaveProgress = AttachmentProgress & { phase: 'preparing' | 'uploading' | 'committing' | 'saved' };

/** What has been sealed of a status. It is kept until the server has the whole. */
export type StoryUpload = {
  readonly manifest: StoryManifest;
  readonly start: object;
  readonly parts: SealedStoryPart[];
};

const CANCELLED = 'Подготовка файла отменена. Файл не отправлен.';
/** Hex characters of one sealed manifest, and of all. With longer ones the status does without its small picture. */
const LONGEST_MANIFEST = 30_000;
const LONGEST = 6_000_000;
/** Chats that are made secure beside each other. The user's own texts need some places, too. */
const PREPARED_AT_ONCE = 8;

/** Puts a status on the server, where all contacts see it at once or nobody does. After a failure the same call goes on. */
export async function publishServerStory(
  hub: Messenger,
  data: NewStory,
  signal?: AbortSignal,
  onProgress?: (progress: StorySaveProgress) => void,
): Promise<void> {
  const feed = feedOf(hub);
  const { id, expiresAt: expires } = data.story;
  const { bytes: totalBytes } = data.meta;
  const report = (phase: StorySaveProgress['phase'], completedBytes = 0) => {
    if (!feed.closed && !signal?.aborted) onProgress?.({ phase, completedBytes, totalBytes });
  };
  const client = await feed.open();
  throwIfAborted(signal, CANCELLED);
  report('preparing');
  if (await secureStoriesRequired(feed.owner)) {
    await publishSecurely(feed, data, { identity: feed.identity, client, signal, report });
    return;
  }
  const upload = feed.uploads.get(id) ?? (await seal(feed, data, signal));
  feed.uploads.set(id, upload);

  const send = (step: string, body: object) => client.storyRequest(`/api/stories/${step}`, body, signal);
  report('uploading');
  const begun = await send('files/start', upload.start);
  if (!(isRecord(begun) && begun.committed)) {
    for (let start = 0, part = 0; start < totalBytes; start += FILE_PART_BYTES, part++) {
      const end = Math.min(start + FILE_PART_BYTES, totalBytes);
      upload.parts[part] ??= encryptStoryPart(data.bytes.subarray(start, end), upload.manifest.key, randomBytes);
      await send('files/part', { id, part, ...upload.parts[part] });
      report('uploading', end);
    }
    report('committing', totalBytes);
    await send('commit', { id });
  }
  // From here on whoever throws the job away no longer means the status.
  feed.uploads.delete(id);
  feed.epoch++;
  report('saved', totalBytes);
  if (feed.removals.has(id)) return;
  await showOwn(feed, id, expires, upload.parts);
}

async function publishSecurely(feed: StoryFeed, data: NewStory, publication: StoryPublication): Promise<void> {
  const { story, meta, bytes } = data;
  const known = await secureStoryArchive().draft(feed.owner, story.id);
  const preview =
    story.preview ??
    (known ? known.manifest.story.preview : await createStoryPreview(bytes, meta.mime, publication.signal));
  const pictured = { story: preview ? { ...story, preview } : story, meta, bytes };
  const { parts } = await publishSecureStory(publication, pictured, await secureViewersOf(feed, known));
  feed.epoch++;
  await showOwn(feed, story.id, story.expiresAt, parts);
}

async function showOwn(
  { owner, hub }: StoryFeed,
  id: string,
  expires: number,
  parts: readonly SealedStoryPart[],
): Promise<void> {
  for (const [part, box] of parts.entries()) {
    await writeStoryPartCache({ account: owner, owner, id, part, expires }, box);
  }
  await refreshServerStories(hub).catch(() => {});
}

/** The user throws away what was to become a status. The server may have it all the same: its last answer can be lost. */
export function discardServerStoryUpload(hub: Messenger, id: string): void {
  const feed = feedOf(hub);
  if (feed.uploads.has(id)) deleteServerStory(hub, id).catch(() => {});
  else {
    discardSecureDraft(feed, id).catch(failure => {
      hub.toast.say(failureText(failure));
      hub.emit();
    });
  }
}

async function discardSecureDraft(feed: StoryFeed, id: string): Promise<void> {
  const draft = await secureStoryArchive()
    .draft(feed.owner, id)
    .catch(() => undefined);
  if (!draft) return;
  await cancelSecureStory({ identity: feed.identity, client: await feed.open() }, id);
}

async function seal(feed: StoryFeed, { story, meta, bytes }: NewStory, signal?: AbortSignal): Promise<StoryUpload> {
  const preview = story.preview ?? (await createStoryPreview(bytes, meta.mime, signal));
  const viewers = await viewersOf(feed);
  const { id, createdAt, expiresAt } = story;
  const plain: StoryManifest = { story: { id, createdAt, expiresAt }, meta, key: hex(randomBytes(32)) };
  const wrap = (manifest: StoryManifest, peer: string) => wrapStory(manifest, feed.identity, peer, randomBytes);
  const pictured: StoryManifest = preview ? { ...plain, story: { ...plain.story, preview } } : plain;
  // They are all of one length.
  const isTooLong = wrap(pictured, feed.owner).ciphertext.length > Math.min(LONGEST_MANIFEST, LONGEST / viewers.length);
  const manifest = isTooLong ? plain : pictured;
  const recipients: object[] = [];
  for (const peer of viewers) {
    recipients.push({ peer, ...wrap(manifest, peer) });
    // On a phone each of them takes its time.
    await giveWay();
  }
  feed.assertOpen();
  throwIfAborted(signal, CANCELLED);
  return { manifest, start: { id, createdAt, expiresAt, bytes: meta.bytes, parts: meta.parts, recipients }, parts: [] };
}

/** The profile reads its own status as all others do. */
async function viewersOf({ owner, hub }: StoryFeed): Promise<string[]> {
  const contacts = (await listContacts()).filter(
    ({ publicKey, service, mode }) => !service && mode !== 'p2p-offline' && !hub.blocked.has(publicKey),
  );
  return [...new Set([owner, ...contacts.map(({ publicKey }) => publicKey)])];
}

/**
 * The contacts whose chats are secure, or can be by now: one who was never online with this app takes a status from no other. A
 * status that broke off goes on for those for whom it was begun.
 */
async function secureViewersOf(feed: StoryFeed, begun: SecureStoryDraft | undefined): Promise<string[]> {
  const { owner, hub } = feed;
  const contacts = (await viewersOf(feed)).filter(viewer => viewer !== owner);
  if (begun) return contacts.filter(contact => begun.peers.some(({ peer }) => peer === contact));
  const secure: string[] = [];
  for (let first = 0; first < contacts.length; first += PREPARED_AT_ONCE) {
    const some = contacts.slice(first, first + PREPARED_AT_ONCE);
    const states = await Promise.all(
      some.map(peer => isSecureChatActive(owner, { kind: 'peer', peer }).catch(() => false)),
    );
    secure.push(...some.filter((_, place) => states[place]));
  }
  // With nobody to see it the publication tells why.
  if (secure.length === 0) return contacts;
  if (secure.length < contacts.length) {
    hub.toast.say('Статус увидят не все: с некоторыми контактами чат ещё не защищён.');
    hub.emit();
  }
  return secure;
}
