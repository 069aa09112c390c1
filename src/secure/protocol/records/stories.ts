/*
 * Checks the records of a status on their way in and builds the payload that tells viewers about
 * it. The draft parser takes the outer shape first, then the manifest, the nonces and the viewers,
 * since later checks rest on values from earlier ones. For a viewer, the pairing is rebuilt from
 * the context key and must lead back to the same key and room. The parsers run inside
 * `rejectingStories`, also when nested, so a failure at any depth leaves as the same error.
 */
import { areDistinct, isExactRecord, isHex, isIdentifier } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import type { StoryManifest } from '@/core/crypto/story-packets';
import { parseAttachment } from '@/core/formats/attachment';
import { parseSecureChatCheckpoint, type SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import { parseStatusStory } from '@/core/formats/special-content';
import type { SecureChatContext } from '@/native/secure-engine/records';
import { conversationContext, secureContextKey, secureConversationId } from '../trust/chat-context';

/** One viewer of a status, with the room that it goes through. */
export type SecureStoryPeer = {
  readonly peer: string;
  readonly contextKey: string;
  readonly checkpoint: SecureCheckpoint;
};

/** All that publishing a status anew needs to send the very same bytes. */
export type SecureStoryDraft = {
  readonly v: 3;
  readonly owner: string;
  readonly manifest: StoryManifest;
  /**
   * May be empty and holds at most 100 viewers, with no `peer` twice and the same device in every
   * checkpoint.
   */
  readonly peers: readonly SecureStoryPeer[];
  /** One for each part of the file. */
  readonly nonces: readonly string[];
};

/** What a secure status says to its viewers. */
export type SecureStoryPayload = {
  readonly type: 'story';
  /**
   * Taken from the creation time of the story, not from the moment of sending, so building the
   * payload again gives the same value.
   */
  readonly time: number;
  readonly data: {
    readonly format: typeof SECURE_STORY_FORMAT;
    readonly owner: string;
    readonly manifest: StoryManifest;
  };
};

export const SECURE_STORY_FORMAT = 'rivu-server-story-v3';
const MOST_PEERS = 100;

export class SecureStoryRejectedError extends Error {
  override name = 'SecureStoryRejectedError';

  constructor() {
    super('Повреждённая защищённая история.');
  }
}

/** Whatever is wrong with a status is told in one way. */
export function rejectingStories<Result>(read: () => Result): Result {
  // The first error is dropped on purpose of the one message: a TypeError from a malformed value
  // ends up here just like a failed check. `read` has to be synchronous, because a promise that
  // rejects later would slip past this `catch`.
  try {
    return read();
  } catch {
    throw new SecureStoryRejectedError();
  }
}

export function demandStory(isSound: boolean): asserts isSound {
  // The `asserts` signature also narrows the checked value for the compiler, which is why callers
  // can read its fields right after the call.
  if (!isSound) throw new SecureStoryRejectedError();
}

/** `now` holds off what comes from the future. What is read back was checked when it came: hand in `Infinity`. */
export function parseSecureStoryManifest(value: unknown, now = sharedTime()): StoryManifest {
  return rejectingStories(() => {
    demandStory(isExactRecord(value, ['story', 'meta', 'key']) && isIdentifier(value.key, 64));
    const { key } = value;
    const [story, meta] = [parseStatusStory(value.story, now), parseAttachment(value.meta)];
    // An attachment can be well formed and still not fit a status: plain files, empty ones and
    // those with `delivery` set are refused here.
    demandStory(isIdentifier(story.id, 32) && meta.kind !== 'file' && meta.bytes > 0 && !meta.delivery);
    return { story, meta, key };
  });
}

/** The pairing that `contextKey` names, when it is one of these two. */
export function secureStoryPeerContext(owner: string, peer: string, contextKey: string): SecureChatContext {
  return rejectingStories(() => {
    // A key reads like `p:account:account:epoch`, so the epoch is the fourth piece, at index 3.
    const pairEpoch = contextKey.split(':')[3];
    const context = conversationContext({ kind: 'peer', accounts: [owner, peer], pairEpoch });
    // Comparing the whole key catches what the split lets through. With a colon added at the end,
    // the fourth piece is still the right epoch, but the rebuilt key lacks that colon and the two
    // differ. Swapped accounts fail in the same way.
    demandStory(secureContextKey(context) === contextKey);
    return context;
  });
}

export function parseSecureStoryPeer(owner: string, value: unknown): SecureStoryPeer {
  return rejectingStories(() => {
    demandStory(isExactRecord(value, ['peer', 'contextKey', 'checkpoint']));
    // The cast checks nothing. A `contextKey` that isn't a string fails at `split`, and `peer` is
    // tested by having to yield the same key.
    const { peer, contextKey } = value as SecureStoryPeer;
    const context = secureStoryPeerContext(owner, peer, contextKey);
    const checkpoint = parseSecureChatCheckpoint(value.checkpoint);
    // The checkpoint must belong to the room of this very pairing; otherwise the record of one
    // chat could be filed under another viewer.
    demandStory(
      checkpoint.room === secureConversationId(context) &&
        isIdentifier(checkpoint.device, 32) &&
        isIdentifier(checkpoint.policyDigest, 64),
    );
    return { peer, contextKey, checkpoint };
  });
}

/** For `now`, see `parseSecureStoryManifest`. */
export function parseSecureStoryDraft(value: unknown, now = sharedTime()): SecureStoryDraft {
  return rejectingStories(() => {
    demandStory(
      isExactRecord(value, ['v', 'owner', 'manifest', 'peers', 'nonces']) &&
        value.v === 3 &&
        isIdentifier(value.owner, 64) &&
        Array.isArray(value.peers) &&
        value.peers.length <= MOST_PEERS &&
        Array.isArray(value.nonces),
    );
    const { owner } = value;
    // Comes before the nonces, whose number is measured against `meta.parts`.
    const manifest = parseSecureStoryManifest(value.manifest, now);
    const nonces = [...value.nonces];
    // A file of two parts needs two different nonces of 48 hex digits each; one nonce, or the same
    // one twice, is refused.
    demandStory(
      nonces.length === manifest.meta.parts && nonces.every(nonce => isHex(nonce, 48)) && areDistinct(nonces),
    );
    const peers = value.peers.map(peer => parseSecureStoryPeer(owner, peer));
    // With no viewers `every` doesn't run its callback, so `peers[0]!` isn't read from an empty
    // list.
    demandStory(
      areDistinct(peers.map(({ peer }) => peer)) &&
        peers.every(({ checkpoint }) => checkpoint.device === peers[0]!.checkpoint.device),
    );
    return { v: 3, owner, manifest, peers, nonces };
  });
}

export function secureStoryPayload(owner: string, manifest: StoryManifest): SecureStoryPayload {
  return {
    type: 'story',
    time: manifest.story.createdAt,
    data: { format: SECURE_STORY_FORMAT, owner, manifest },
  };
}
