import { createSerialQueue } from '@/basics/serial-queue';
import { deviceTime, sharedTime } from '@/basics/shared-time';
import type { SealedStoryPart } from '@/core/crypto/story-packets';
import { files } from '@/platform/files';
import { forgetTemporaryCache, reserveTemporaryCache, STORY_PARTS, touchTemporaryCache } from './temporary-cache';

/** One part of a status as one profile sees it. */
export type StoryPartDescriptor = {
  /** Who looks at it. */
  readonly account: string;
  readonly owner: string;
  readonly id: string;
  readonly part: number;
  readonly expires: number;
};

const FOLDER = `${files.cache}${STORY_PARTS}/`;
const NAME = /^\d{13}-([0-9a-f]{64})-([0-9a-f]{64})-([0-9a-f]{32})-\d+\.json$/;

/*
 * Parts lie here as they travel, sealed, so that a status that is opened again needs no network. They go with their status:
 * the cache's budget deletes them when it ends, and `reconcileStoryPartCache` when the server lists it no more. Nothing
 * here ever fails: what can't be read or kept is fetched again.
 */
const changes = createSerialQueue();
/** The names of the files, as far as this run knows. */
let listing: Promise<Set<string>> | undefined;

export async function readStoryPartCache(descriptor: StoryPartDescriptor): Promise<SealedStoryPart | undefined> {
  try {
    const name = nameOf(descriptor);
    if (descriptor.expires <= sharedTime() || !(await knownNames()).has(name)) return undefined;
    touchTemporaryCache(FOLDER + name);
    return JSON.parse(await files.readText(FOLDER + name));
  } catch {
    return undefined;
  }
}

export async function writeStoryPartCache(descriptor: StoryPartDescriptor, box: SealedStoryPart): Promise<void> {
  await inTurn(async known => {
    const name = nameOf(descriptor);
    const text = JSON.stringify(box);
    const reservation = await reserveTemporaryCache({
      key: FOLDER + name,
      kind: 'story-cipher',
      bytes: text.length,
      expires: deviceTime(descriptor.expires),
      preserveUntilExpiry: true,
      remove: () => files.remove(FOLDER + name),
    });
    if (!reservation) return;
    try {
      await files.write(FOLDER + name, text);
      reservation.commit(text.length);
      known.add(name);
    } catch {
      await reservation.remove();
    } finally {
      reservation.release();
    }
  });
}

/** For a part that doesn't open. */
export async function removeStoryPartCache(descriptor: StoryPartDescriptor): Promise<void> {
  await inTurn(known => drop(nameOf(descriptor), known));
}

/** Deletes the parts of all statuses that `index`, the ids by their author, no longer has, and of blocked people. */
export async function reconcileStoryPartCache(
  account: string,
  index: ReadonlyMap<string, readonly string[]>,
  blocked: ReadonlySet<string>,
): Promise<void> {
  await inTurn(async known => {
    for (const name of known) {
      const [, viewer, owner = '', id = ''] = NAME.exec(name) ?? [];
      const isListed = !blocked.has(owner) && index.get(owner)?.includes(id);
      if (viewer === account && !isListed) await drop(name, known).catch(() => {});
    }
  });
}

/** One after the other, so that what a status leaves behind is written before it is deleted, never after. */
function inTurn(change: (known: Set<string>) => Promise<void>): Promise<void> {
  return changes.run('', async () => change(await knownNames())).catch(() => {});
}

function knownNames(): Promise<Set<string>> {
  listing ??= files.list(FOLDER).then(
    found => new Set(found.map(({ name }) => name)),
    failure => {
      listing = undefined;
      throw failure;
    },
  );
  return listing;
}

async function drop(name: string, known: Set<string>): Promise<void> {
  await files.remove(FOLDER + name);
  forgetTemporaryCache(FOLDER + name);
  known.delete(name);
}

const nameOf = ({ account, owner, id, part, expires }: StoryPartDescriptor) =>
  `${expires}-${account}-${owner}-${id}-${part}.json`;
