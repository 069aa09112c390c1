import type { PhotoPoint } from '@/core/formats/photo-point';
import type { ToolEntry } from '../packet-text';
import type { PhotoPointResponse } from './thread-record';

type CommonStep = {
  key: string;
  entry: ToolEntry;
  /** Whether the rules allow it, once the thread was played. Otherwise it stays an ordinary message. */
  accepted: boolean;
};
export type QuestionStep = CommonStep & {
  kind: 'question';
  point: PhotoPoint;
  /** Its author took it back. */
  removed: boolean;
};
export type ResponseStep = CommonStep & {
  kind: 'response';
  question: QuestionStep;
  response: PhotoPointResponse;
};
/** What a message does in a thread. */
export type ThreadStep = QuestionStep | ResponseStep;

export type ThreadState = {
  /** The first question: it can't be taken back, and its author leads. */
  initial: QuestionStep | undefined;
  /** For each member the step by which they agree now. */
  agreements: Map<string, ResponseStep>;
  finish?: ResponseStep;
};

/**
 * Plays the steps of one thread, and marks which are accepted and removed. They come with the question of the photo itself
 * first, then by time. What was said before its author knew of the end becomes an ordinary message; in a room, where nobody
 * would see that, it still belongs to the thread.
 */
export function playThread(steps: readonly ThreadStep[], isRoom = false): ThreadState {
  const initial = steps.find(step => step.kind === 'question');
  const state: ThreadState = { initial, agreements: new Map() };
  for (const step of inCausalOrder(steps)) {
    if (state.finish && !isRoom) break;
    const isDecision = step.kind === 'response' && step.response.action;
    step.accepted = !(state.finish && isDecision) && play(step, state);
  }
  return state;
}

/** Whether the step is allowed; then the state has its effect. */
function play(step: ThreadStep, state: ThreadState): boolean {
  const { initial, agreements } = state;
  const { author } = step.entry;
  const agreement = agreements.get(author);
  // Who agrees has said all there is to say.
  if (step.kind === 'question') return !agreement;

  const { question, response } = step;
  const { action, previousAgreementId } = response;
  if (question.removed || (action && !question.accepted)) return false;
  switch (action) {
    case 'remove':
      if (author !== question.entry.author) return false;
      if (question !== initial) removeQuestion(question, agreements);
      return true;
    case 'withdraw':
      if (agreement?.question !== question || agreement.entry.message.id !== previousAgreementId) return false;
      agreements.delete(author);
      return true;
    case 'agree':
      if (author === initial?.entry.author || agreement?.question === question) return false;
      // Names the agreement that it moves, or none when there is none.
      if (agreement?.entry.message.id !== previousAgreementId) return false;
      agreements.set(author, step);
      return true;
    case 'finish':
      if (agreement || author !== initial?.entry.author) return false;
      state.finish = step;
      return true;
    default:
      return !agreement;
  }
}

function removeQuestion(question: QuestionStep, agreements: ThreadState['agreements']): void {
  question.removed = true;
  for (const [member, agreement] of agreements) if (agreement.question === question) agreements.delete(member);
}

/**
 * Clocks differ, so an answer may seem older than what it answers. Each step comes after its question and after the own
 * agreement that it names; else the order stays.
 */
function inCausalOrder(steps: readonly ThreadStep[]): readonly ThreadStep[] {
  if (steps.every(isInPlace)) return steps;
  let byKey: Map<string, ThreadStep> | undefined;
  const reached = new Set<ThreadStep>();
  const ordered: ThreadStep[] = [];
  // Agreements may name each other in a chain of any length, even in a ring.
  const waiting: ThreadStep[] = [];
  for (const first of steps) {
    let step: ThreadStep | undefined = first;
    while (step && !reached.has(step)) {
      reached.add(step);
      waiting.push(step);
      if (step.kind === 'question') break;
      if (!reached.has(step.question)) {
        reached.add(step.question);
        ordered.push(step.question);
      }
      const previous: string | undefined = step.response.previousAgreementId;
      if (previous === undefined) break;
      byKey ??= new Map(steps.map(each => [each.key, each]));
      step = byKey.get(`${step.entry.author}:${previous}`);
    }
    while (waiting.length) ordered.push(waiting.pop()!);
  }
  return ordered;
}

/** Whether the step surely stands behind all that it needs. So it is with nearly every thread. */
function isInPlace(step: ThreadStep, _: number, [first]: readonly ThreadStep[]): boolean {
  if (step.kind === 'question') return true;
  const { question, response, entry } = step;
  const isLater = question === first || question.entry.message.time < entry.message.time;
  return isLater && response.previousAgreementId === undefined;
}
