import type { AuthTrace } from '../fence/auth-timing';

/*
 * Places where a measuring build looks closer. Nothing is recorded here.
 */

export type GroupTextSendTrace = { mark(step: string): void; finish(succeeded: boolean): void };

const ended = () => {};

/** Gives back the function that ends it. */
export function beginMediaTrace(_name: string, _bytes?: number): (bytes?: number) => void {
  return ended;
}

export function beginGroupTextSendTrace(): GroupTextSendTrace | undefined {
  return undefined;
}

export function textDispatchAuthTiming(): AuthTrace | undefined {
  return undefined;
}
