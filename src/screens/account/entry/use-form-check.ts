import { useState } from 'react';
import type { AccountFormIssues } from './form-rules';
import type { AccountEntry } from './use-account-entry';

const CHECK_FIELDS = 'Проверьте отмеченные поля.';

/**
 * What keeps people from the step that they want to take, from their first try until it is right. `issuesFor` tells it for
 * each step.
 */
export function useFormCheck<Step extends string>(
  issuesFor: (step: Step) => AccountFormIssues,
  { notice, say }: AccountEntry,
) {
  const [tried, setTried] = useState<Step>();
  const issues = tried ? issuesFor(tried) : {};
  const hasIssues = Object.keys(issues).length > 0;
  return {
    issues,
    /** The notice of the page. That fields are to be checked is said for as long as one of them is wrong. */
    notice: notice?.text === CHECK_FIELDS && !hasIssues ? undefined : notice,
    passes(step: Step): boolean {
      setTried(step);
      const isComplete = Object.keys(issuesFor(step)).length === 0;
      if (!isComplete) say(CHECK_FIELDS);
      return isComplete;
    },
  };
}
