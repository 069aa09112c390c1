/*
 * Lets a fixed group agree on a plan through chat messages. Packets go into message text and come
 * back from it in one strict form; buildAgreementIndex gathers them under their first plan, and
 * playThread replays each group into versions and votes, whatever the order of arrival. Steps
 * point back at the steps they follow: two that claim one place set `conflict`, and one that finds
 * no place sets `incomplete`. createAgreement and advanceAgreement produce the next packet, the
 * latter from such a thread, and refuse when its history is in doubt.
 */
import { isExactRecord, isIntegerWithin } from '@/basics/record-checks';
import type { AnyMessage, MessageRef } from '../messages/message-records';
import { agreementWords } from './agreement.words';
import { groupBy, linkToPrevious, messageKey, packetReader, type Step, stepAuthor, stepKey } from './chat-steps';
import {
  createPacketText,
  type DeletionReply,
  entryRef,
  followChain,
  isCleanText,
  isMessageRef,
  isParticipantList,
  membersDiffer,
  packetDeletionReply,
  refKey,
  sameRef,
  type ToolEntry,
} from './packet-text';
import { indexThreads, type ThreadIndex } from './thread-index';

export const AGREEMENT_MAX_PARTICIPANTS = 12;
export const AGREEMENT_TITLE_LIMIT = 120;
export const AGREEMENT_DETAILS_LIMIT = 700;
/**
 * Revisions count from 0, so an agreement has at most 32 versions, shown to people as 1 to 32.
 */
const LAST_REVISION = 31;
/** Of one participant on one version. */
const MOST_VOTES = 256;

/** A version of the plan. The first, of revision 0, begins the agreement. */
export type AgreementPlan = {
  v: 1;
  kind: 'plan';
  /**
   * Null in the first plan, together with `previous`; both are set in later ones. normalizePlan
   * turns down a mixture.
   */
  root: MessageRef | null;
  previous: MessageRef | null;
  revision: number;
  title: string;
  details: string;
  /**
   * Later versions must repeat the list of the first one in the same order, since playThread
   * compares the joined keys.
   */
  participants: string[];
};
/**
 * A vote names the version it is about, so it doesn't carry over when the plan changes.
 */
export type AgreementVote = {
  v: 1;
  kind: 'confirm' | 'withdraw';
  root: MessageRef;
  version: MessageRef;
  /** The same participant's vote on this version before this one. */
  previous: MessageRef | null;
};
export type AgreementPacket = AgreementPlan | AgreementVote;

const { encode, parse } = createPacketText<AgreementPacket>({
  tag: 'AGREEMENT',
  // The two kinds exclude each other, so the order of these attempts doesn't change the result.
  normalize: value => normalizePlan(value) ?? normalizeVote(value),
  head: packetHead,
  invalid: 'Invalid agreement',
});
export const encodeAgreement = encode;
export const parseAgreement = parse;
export const agreementMessage = packetReader(parse);

/**
 * Builds a new object instead of returning `value`, with the keys in a fixed order. That order
 * ends up in the JSON, where a different one makes the text unreadable to `parse`.
 */
function normalizePlan(value: unknown): AgreementPlan | null {
  const names = ['v', 'kind', 'root', 'previous', 'revision', 'title', 'details', 'participants'];
  if (!isExactRecord(value, names)) return null;
  const { v, kind, root, previous, revision, title, details, participants } = value;
  if (
    v !== 1 ||
    kind !== 'plan' ||
    !isIntegerWithin(revision, 0, LAST_REVISION) ||
    !isCleanText(title, 1, AGREEMENT_TITLE_LIMIT) ||
    !isCleanText(details, 0, AGREEMENT_DETAILS_LIMIT) ||
    !isParticipantList(participants, AGREEMENT_MAX_PARTICIPANTS)
  ) {
    return null;
  }
  // The list is copied, so later changes to the caller's array don't reach the packet.
  const plan = { revision, title, details, participants: [...participants] };
  if (revision === 0) {
    // Revision 0 begins a thread and may point at nothing; from revision 1 on, both references are
    // required.
    return root === null && previous === null ? { v, kind, root, previous, ...plan } : null;
  }
  if (!isMessageRef(root) || !isMessageRef(previous)) return null;
  return { v, kind, root: copyRef(root), previous: copyRef(previous), ...plan };
}

/**
 * Checks the form only. Whether `previous` really is an earlier vote of the same participant comes
 * out when playThread follows the chain.
 */
function normalizeVote(value: unknown): AgreementVote | null {
  if (!isExactRecord(value, ['v', 'kind', 'root', 'version', 'previous'])) return null;
  const { v, kind, root, version, previous } = value;
  return v === 1 &&
    (kind === 'confirm' || kind === 'withdraw') &&
    isMessageRef(root) &&
    isMessageRef(version) &&
    (previous === null || isMessageRef(previous))
    ? { v, kind, root: copyRef(root), version: copyRef(version), previous: previous && copyRef(previous) }
    : null;
}

/** Here the id always stands first. */
function copyRef({ id, author }: MessageRef): MessageRef {
  // A reference that a caller wrote as author, id would otherwise be encoded in that order and not
  // match the text that readers expect.
  return { id, author };
}

function packetHead(packet: AgreementPacket): string {
  if (packet.kind !== 'plan') return agreementWords[packet.kind];
  const { title, details, revision } = packet;
  // Empty details add no line, because `details && …` then gives the empty string. Revision 0
  // reads as version 1.
  return `${agreementWords.plan}\n${title}${details && `\n${details}`}\n${agreementWords.version}${revision + 1}`;
}

export function agreementDeletionReply(message: AnyMessage): DeletionReply | undefined {
  return packetDeletionReply(message, agreementWords.deleted, () => {
    const packet = agreementMessage(message);
    // The message quoted is the one the step was a reply to: the version before for a plan, the
    // version voted on for a vote.
    const quoted = packet?.kind === 'plan' ? packet.previous : packet?.version;
    // A first plan has a null root, so it ends here with null, as does a message that holds no
    // agreement packet.
    return packet?.root && quoted ? { root: packet.root, quoted } : null;
  });
}

export const agreementKey = messageKey;
export const agreementRef = entryRef;

export type AgreementThread = {
  root: Step<AgreementPlan>;
  /** By revision, the root first. */
  versions: Step<AgreementPlan>[];
  /** The last version. */
  current: Step<AgreementPlan>;
  /** By participant, the vote on the current version that counts. */
  votes: Map<string, Step<AgreementVote>>;
  /** Who agrees to the current version. */
  confirmed: string[];
  /** Two steps claim the same place. */
  conflict: boolean;
  /** The history can't be trusted as a whole. */
  incomplete: boolean;
  /** The chat has other members than the participants. */
  membersChanged: boolean;
  /**
   * Holds when none of the three flags above is set and each participant's last vote on the
   * current version is a confirmation.
   */
  agreed: boolean;
};

export type AgreementIndex = ThreadIndex<AgreementThread>;

/** The agreements of a chat, whatever the order of `entries`. */
export function buildAgreementIndex(
  entries: readonly ToolEntry[],
  members: readonly { publicKey: string }[],
): AgreementIndex {
  const activity = {
    read: agreementMessage,
    deletionReply: agreementDeletionReply,
    readCopy: ({ text }: AnyMessage) => parse(text),
  };
  return indexThreads(entries, activity, (root, related, isDamaged) => {
    const { participants } = root.packet;
    const thread = playThread(root, related);
    // Adds damage found while indexing, without clearing what playThread found itself.
    thread.incomplete ||= isDamaged;
    thread.membersChanged = membersDiffer(members, participants);
    // Must come after the two lines above, as it reads the flags they set. `confirmed` is filtered
    // from `participants`, so equal lengths mean that nobody is missing.
    thread.agreed =
      !thread.conflict &&
      !thread.incomplete &&
      !thread.membersChanged &&
      thread.confirmed.length === participants.length;
    return thread;
  });
}

function isPlan(step: Step<AgreementPacket>): step is Step<AgreementPlan> {
  return step.packet.kind === 'plan';
}

function isVote(step: Step<AgreementPacket>): step is Step<AgreementVote> {
  return step.packet.kind !== 'plan';
}

/**
 * The packet's own reference isn't enough: the message must also be a reply to the same step.
 */
function quotes({ entry }: Step<AgreementPacket>, quoted: ToolEntry): boolean {
  return sameRef(entry.message.replyTo, entryRef(quoted));
}

/**
 * Follows the versions first, then each participant's votes on each of them, and counts the steps
 * that found a place. With a root, a second version and two votes, `related` holds 3 steps, so
 * `followed` must reach 4; at 3 the history is incomplete.
 */
function playThread(root: Step<AgreementPlan>, related: readonly Step<AgreementPacket>[]): AgreementThread {
  const { participants } = root.packet;
  // The root has no `last` and passes unchecked. A later plan must keep the participants and reply
  // to the version before it.
  const { taken: versions, forked } = followChain(
    [root, ...related.filter(isPlan)],
    linkRevisions,
    (plan, last) => !last || (plan.packet.participants.join() === participants.join() && quotes(plan, last.entry)),
  );
  const current = versions.at(-1)!;
  const votes = new Map<string, Step<AgreementVote>>();
  let conflict = forked;
  let followed = versions.length;

  // Votes on a version that isn't among `versions` are never looked up below. They stay uncounted
  // and so make the thread incomplete.
  const byVersion = groupBy(related.filter(isVote), vote => refKey(vote.packet.version));
  // Older versions are walked too: their votes no longer decide anything, but a gap or fork in
  // them still shows that the history is damaged.
  for (const version of versions) {
    const byAuthor = groupBy(byVersion.get(stepKey(version)) ?? [], stepAuthor);
    // Only participants are asked for, so a vote by somebody else also remains uncounted.
    for (const participant of participants) {
      const own = byAuthor.get(participant);
      if (!own) continue;
      const chain = followChain(
        own,
        linkToPrevious,
        // There is nothing to withdraw before the first vote.
        (vote, last) => quotes(vote, version.entry) && (last !== undefined || vote.packet.kind === 'confirm'),
        MOST_VOTES,
      );
      conflict ||= chain.forked;
      followed += chain.taken.length;
      // A participant whose votes all failed the check has an empty chain and gets no entry.
      if (version === current && chain.taken.length) votes.set(participant, chain.taken.at(-1)!);
    }
  }
  return {
    root,
    versions,
    current,
    votes,
    confirmed: participants.filter(participant => votes.get(participant)?.packet.kind === 'confirm'),
    conflict,
    incomplete: followed < related.length + 1,
    membersChanged: false,
    agreed: false,
  };
}

/** Plans of different revisions never compete for a place. */
function linkRevisions(plan: Step<AgreementPlan>): { key: string; previous: string | null } {
  const { revision, previous } = plan.packet;
  // A plan's key carries the revision that may follow it. Revision 1 looks for `1:` and its
  // previous reference, which is the key of a plan of revision 0; a plan that skips a revision
  // finds nothing to follow.
  return { key: `${revision + 1}:${stepKey(plan)}`, previous: previous && `${revision}:${refKey(previous)}` };
}

export function createAgreement(
  title: string,
  details: string,
  members: readonly { publicKey: string }[],
  own: string,
): AgreementPlan {
  // Sorted, so the list doesn't depend on the order in which the caller has the members.
  const participants = members.map(member => member.publicKey).sort();
  const first = { v: 1, kind: 'plan', root: null, previous: null, revision: 0 };
  const packet = normalizePlan({ ...first, title, details, participants });
  // Also catches a null packet, for which the optional chain gives undefined. A plan can't be
  // begun by somebody outside it.
  if (!packet?.participants.includes(own)) throw new Error('Invalid agreement participants');
  return packet;
}

/** A new version or the own next vote, and what to send it with. */
export function advanceAgreement(
  thread: AgreementThread,
  own: string,
  kind: AgreementPacket['kind'],
  draft?: { title: string; details: string },
): { packet: AgreementPacket; options: { replyTo: DeletionReply } } {
  const { current, conflict, incomplete, membersChanged } = thread;
  const { participants, title, revision } = current.packet;
  // A step built on a doubtful history would only add to the doubt, so nothing can be added until
  // a thread without these flags is passed in.
  if (conflict || incomplete || membersChanged || !participants.includes(own)) {
    throw new Error('Agreement history changed');
  }
  const root = entryRef(thread.root.entry);
  const version = entryRef(current.entry);
  const packet = kind === 'plan' ? nextPlan() : nextVote();
  if (!packet) throw new Error('Invalid agreement');
  // The reply goes to the current version even when the packet is a new one, because playThread
  // checks for exactly that quote. For a first plan called Дача the text is `🤝 Дача · 1`.
  return { packet, options: { replyTo: { ...version, text: `🤝 ${title} · ${revision + 1}` } } };

  function nextPlan(): AgreementPlan | null {
    // Revision 30 can still be followed by 31, the last one.
    if (!draft || revision >= LAST_REVISION) throw new Error('Invalid agreement revision');
    const text = { title: draft.title, details: draft.details };
    return normalizePlan({ v: 1, kind, root, previous: version, revision: revision + 1, ...text, participants });
  }

  function nextVote(): AgreementVote | null {
    const latest = thread.votes.get(own);
    // No vote counts as not agreeing: withdrawing is refused then, while confirming again after a
    // withdrawal is allowed.
    const agrees = latest?.packet.kind === 'confirm';
    if ((kind === 'confirm' && agrees) || (kind === 'withdraw' && !agrees)) {
      throw new Error('Agreement action already applied');
    }
    // `votes` holds votes on the current version only, so the first vote after a new plan starts a
    // chain of its own with null.
    return normalizeVote({ v: 1, kind, root, version, previous: latest ? entryRef(latest.entry) : null });
  }
}
