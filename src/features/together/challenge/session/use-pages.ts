import { useState } from 'react';

/** One lies upon the other: “back” leads to the one below. */
export type ChallengePageName =
  | 'list'
  | 'config'
  | 'rule'
  | 'order'
  | 'first'
  | 'source'
  | 'preview'
  | 'retry'
  | 'thread'
  | 'details'
  | 'viewer'
  | 'example'
  | 'finish'
  | 'select'
  | 'groups'
  | 'transfer';

/** The pages that are open, the one that is seen last. */
export function usePages(first: ChallengePageName) {
  const [pages, show] = useState<readonly ChallengePageName[]>([first]);
  return {
    pages,
    page: pages.at(-1)!,
    show,
    add: (...next: readonly ChallengePageName[]) => show(known => [...known, ...next]),
    leave: (...left: readonly ChallengePageName[]) => show(known => known.filter(each => !left.includes(each))),
  };
}
