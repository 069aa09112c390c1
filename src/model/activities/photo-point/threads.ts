import { compareTexts } from '@/basics/text-order';
import { normalizePhotoPoint, type PhotoPoint, validPhotoPoint } from '@/core/formats/photo-point';
import { entryKey, sameRef, separateRepeated, type ToolEntry } from '../packet-text';
import { playThread, type QuestionStep, type ResponseStep, type ThreadStep } from './decisions';
import { isPhotoPointRoot, messageRole, type PhotoRole, type ReplyRole } from './message-roles';
import type { PhotoPointChoice, PhotoPointQuestionRecord, PhotoPointResponse, PhotoPointThread } from './thread-record';

/** The place in a thread that a message talks about. */
export type PhotoPointTarget = { thread: PhotoPointThread; point: PhotoPoint; question?: PhotoPointQuestionRecord };

/** Both maps go by the keys of messages. Every photo of the chat has a thread, also while nobody asked about it. */
export type PhotoPointIndex = { threads: Map<string, PhotoPointThread>; targets: Map<string, PhotoPointTarget> };

type Candidate<Role> = { entry: ToolEntry; role: Role };
type Photo = Candidate<PhotoRole>;
type Reply = Candidate<ReplyRole>;

/** A thread before its steps are played: the photo's own question first, then the steps by time. */
type Gathering = { photo: Photo; comparison?: Photo; firstQuestion?: Question; steps: ThreadStep[] };
type Question = QuestionStep & { gathering: Gathering };

/**
 * Every thread of a chat, whatever the order of `entries`. A message that fits into none, or breaks the rules of its
 * thread, is in neither map. `now` tells which photos are statuses that have ended: their threads end with them.
 */
export function buildPhotoPointIndex(entries: readonly ToolEntry[], now = Date.now(), isRoom = false): PhotoPointIndex {
  const { photos, replies } = findCandidates(entries, now);
  const gatherings = new Map<string, Gathering>();
  const asked = new Map<string, Question>();
  const ask = (gathering: Gathering, { entry, role: { key } }: Photo | Reply, point: PhotoPoint) => {
    const question: Question = { kind: 'question', key, entry, point, gathering, accepted: false, removed: false };
    gathering.firstQuestion ??= question;
    asked.set(key, question);
    return question;
  };

  for (const photo of photos) {
    const gathering: Gathering = { photo, steps: [] };
    gatherings.set(photo.role.key, gathering);
    if (photo.role.asked) gathering.steps.push(ask(gathering, photo, photo.role.asked));
  }
  const said = replies.map(reply => {
    const { quoted, repliesTo } = reply.role;
    const gathering = quoted.kind === 'question' && gatherings.get(repliesTo);
    return gathering ? ask(gathering, reply, quoted.point) : reply;
  });
  for (const photo of photos) {
    const first = photo.role.comparedWith && gatherings.get(photo.role.comparedWith);
    if (!first || !isComparison(first, photo)) continue;
    first.comparison = photo;
    gatherings.delete(photo.role.key);
  }
  // Only now it is known which replies are questions, and so what the others answer.
  for (const each of said) {
    if ('gathering' in each) {
      each.gathering.steps.push(each);
      continue;
    }
    const { entry, role } = each;
    const question = asked.get(role.repliesTo);
    const response = question && readResponse(each, question);
    if (!response) continue;
    question.gathering.steps.push({ kind: 'response', key: role.key, entry, question, response, accepted: false });
  }

  const index: PhotoPointIndex = { threads: new Map(), targets: new Map() };
  for (const [key, gathering] of gatherings) index.threads.set(key, settle(gathering, index.targets, isRoom));
  return index;
}

/**
 * The place that a person points at now, or nothing when it is gone: another photo, a question that was taken back, a point
 * on a second photo that isn't there.
 */
export function currentPhotoPointTarget(
  index: PhotoPointIndex,
  root: ToolEntry,
  point: PhotoPoint,
  question?: ToolEntry,
): PhotoPointTarget | undefined {
  const thread = index.threads.get(entryKey(root));
  if (
    !validPhotoPoint(point) ||
    !thread ||
    !isPhotoPointRoot(thread.root) ||
    thread.root.message.attachment?.digest !== root.message.attachment?.digest ||
    (point.photo && !thread.comparison)
  ) {
    return undefined;
  }
  const spot = normalizePhotoPoint(point);
  if (!question) return { thread, point: spot };
  const target = index.targets.get(entryKey(question));
  const isCurrent =
    target?.thread === thread &&
    target.question &&
    thread.questions.includes(target.question) &&
    entryKey(target.question.entry) === entryKey(question) &&
    isSamePoint(target.point, spot);
  return isCurrent ? target : undefined;
}

/** The photos and replies among the messages, oldest first, without those that the list holds twice. */
function findCandidates(entries: readonly ToolEntry[], now: number): { photos: Photo[]; replies: Reply[] } {
  const photos: Photo[] = [];
  const replies: Reply[] = [];
  const others = withoutPlainTexts(entries);
  // Every reply could belong to a photo, and a chat may have thousands of them.
  if (!others.some(({ message }) => message.attachment)) return { photos, replies };
  for (const entry of withoutRepeated(others)) {
    const role = messageRole(entry);
    if (role?.kind === 'reply') replies.push({ entry, role });
    else if (role && role.expiresAt > now) photos.push({ entry, role });
  }
  return { photos: photos.sort(byTime), replies: replies.sort(byTime) };
}

/**
 * Nearly all messages of a chat end here, so this is a bare loop. `filter` takes three times as long, and so does `for … of`
 * whenever the engine compiles it badly.
 */
function withoutPlainTexts(entries: readonly ToolEntry[]): ToolEntry[] {
  const others: ToolEntry[] = [];
  for (let place = 0; place < entries.length; place++) {
    const entry = entries[place]!;
    const { message } = entry;
    // A tombstone may be a copy of a message that takes part.
    if (message && (message.replyTo || message.attachment || message.deleted)) others.push(entry);
  }
  return others;
}

function withoutRepeated(entries: readonly ToolEntry[]): readonly ToolEntry[] {
  // Two people may use one id, but hardly ever do: only then the whole keys are needed.
  const ids = new Set<string>();
  for (const { message } of entries) ids.add(message.id);
  return ids.size === entries.length ? entries : separateRepeated(entries).single;
}

function byTime({ entry: one }: { entry: ToolEntry }, { entry: other }: { entry: ToolEntry }): number {
  const later = one.message.time - other.message.time;
  return later || compareTexts(entryKey(one), entryKey(other));
}

/** Whether this photo is the second one of the thread. The first that claims it is. */
function isComparison({ photo, comparison, firstQuestion }: Gathering, candidate: Photo): boolean {
  return (
    !comparison &&
    candidate !== photo &&
    !candidate.role.forwarded &&
    !photo.role.comparedWith &&
    candidate.entry.author === (firstQuestion ?? photo).entry.author
  );
}

/** Nothing for a reply that quotes another point than that of the question, or the point of another photo. */
function readResponse({ entry, role }: Reply, question: Question): PhotoPointResponse | null {
  const { quoted } = role;
  const { photo } = question.gathering;
  switch (quoted.kind) {
    case 'plain':
      return { entry, done: false };
    case 'done':
      return isSamePoint(quoted.point, question.point) ? { entry, done: true } : null;
    case 'decision': {
      const { kind: action, root, point, previousAgreementId } = quoted.decision;
      const isRoot = sameRef(root, { author: photo.entry.author, id: photo.entry.message.id });
      if (!isRoot || !isSamePoint(point, question.point)) return null;
      const response: PhotoPointResponse = { entry, done: action === 'agree', action };
      return previousAgreementId === undefined ? response : { ...response, previousAgreementId };
    }
    default:
      return null;
  }
}

function isSamePoint(one: PhotoPoint, other: PhotoPoint): boolean {
  return one.x === other.x && one.y === other.y && one.photo === other.photo;
}

function settle(
  { photo, comparison, steps }: Gathering,
  targets: PhotoPointIndex['targets'],
  isRoom: boolean,
): PhotoPointThread {
  const { initial, agreements, finish } = playThread(steps, isRoom);
  const thread: PhotoPointThread = { root: photo.entry, questions: [], removedQuestions: [], agreements: new Map() };
  if (initial) thread.initialQuestion = initial.entry;
  for (const [member, agreement] of agreements) thread.agreements.set(member, choiceOf(agreement));
  if (finish) thread.finished = choiceOf(finish);
  targets.set(photo.role.key, { thread, point: { x: 0.5, y: 0.5 } });

  let number = 0;
  for (const step of steps) {
    if (step.kind !== 'question') continue;
    // Questions that the rules refuse keep their numbers: people may have seen them.
    number++;
    if (!step.accepted) continue;
    // What was read from a message is kept for the next time; what is given out belongs to the caller.
    const point = { ...step.point };
    const question: PhotoPointQuestionRecord = { entry: step.entry, point, responses: [], number };
    (step.removed ? thread.removedQuestions : thread.questions).push(question);
    targets.set(step.key, { thread, point, question });
  }
  for (const step of steps) {
    if (step.kind !== 'response' || !step.accepted || !step.question.accepted) continue;
    const target = targets.get(step.question.key)!;
    target.question!.responses.push(step.response);
    targets.set(step.key, target);
  }

  // No photo is added to a finished thread.
  if (comparison && !(finish && byTime(comparison, finish) > 0)) {
    thread.comparison = comparison.entry;
    targets.set(comparison.role.key, { thread, point: { x: 0.5, y: 0.5, photo: 1 } });
  }
  return thread;
}

function choiceOf({ entry, question }: ResponseStep): PhotoPointChoice {
  return { entry, questionKey: question.key };
}
