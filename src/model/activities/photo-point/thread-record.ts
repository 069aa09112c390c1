import type { PhotoPoint } from '@/core/formats/photo-point';
import { messageKey } from '../chat-steps';
import { entryKey, type ToolEntry } from '../packet-text';
import type { PhotoPointAction } from './texts';

/** A photo that people ask and answer about, as its chat's messages tell it. */
export type PhotoPointThread = {
  /** The message of the photo. */
  root: ToolEntry;
  /** In the order of their numbers. */
  questions: PhotoPointQuestionRecord[];
  /** Those that their authors took back. */
  removedQuestions: PhotoPointQuestionRecord[];
  /** The first question: its author leads the thread. */
  initialQuestion?: ToolEntry;
  /** The message of the second photo. */
  comparison?: ToolEntry;
  finished?: PhotoPointChoice;
  /** For each member the point that they agree with now. */
  agreements: Map<string, PhotoPointChoice>;
};

export type PhotoPointQuestionRecord = {
  entry: ToolEntry;
  point: PhotoPoint;
  /** Oldest first. */
  responses: PhotoPointResponse[];
  /** From 1. It stays when other questions go. */
  number: number;
};

export type PhotoPointResponse = {
  entry: ToolEntry;
  done: boolean;
  action?: PhotoPointAction;
  previousAgreementId?: string;
};

/** The message that chose a question, and the key of that question. */
export type PhotoPointChoice = { entry: ToolEntry; questionKey: string };

export const photoPointKey = messageKey;

/** Who may finish the thread and add a second photo, and may not agree. */
export function photoPointCardAuthor(thread: PhotoPointThread): string {
  return (thread.initialQuestion ?? thread.questions[0]?.entry ?? thread.root).author;
}

export function isPhotoPointInitialQuestion(thread: PhotoPointThread, entry: ToolEntry): boolean {
  const initial = thread.initialQuestion ?? thread.questions[0]?.entry;
  return initial !== undefined && entryKey(initial) === entryKey(entry);
}

export function photoPointAgreed(thread: PhotoPointThread, member: string): PhotoPointChoice | undefined {
  return thread.agreements.get(member);
}

export function photoPointNumber(_thread: PhotoPointThread, question: PhotoPointQuestionRecord): number {
  return question.number;
}

export function photoPointNextNumber(thread: PhotoPointThread): number {
  const numbers = [...thread.questions, ...thread.removedQuestions].map(question => question.number);
  return numbers.reduce((highest, number) => Math.max(highest, number), 0) + 1;
}
