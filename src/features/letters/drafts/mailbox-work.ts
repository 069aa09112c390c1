import { createKeptRecord } from '@/basics/use-part';
import { failureText } from '@/core/i18n/failure-text';
import { visibleError } from '@/core/i18n/readable-errors';

type WorkState = {
  /** One thing at a time is done with letters and drafts. */
  readonly busy: boolean;
  /** Both in Russian. */
  readonly error: string;
  readonly notice: string;
};

export const BUSY = 'Не удалось сохранить. Попробуйте ещё раз.';

export type MailboxWork = ReturnType<typeof createMailboxWork>;

/** What a mailbox does with letters and drafts, and what it says of that. `settled` is what has to be stored before. */
export function createMailboxWork(settled: () => Promise<void>) {
  const { current, watch, put, notify } = createKeptRecord<WorkState>({ busy: false, error: '', notice: '' });

  const change = (news: Partial<WorkState>) => {
    put({ ...current(), ...news });
    notify();
  };
  const report = (failure: unknown) => change({ error: visibleError(failureText(failure)) });

  /** Fails with what goes wrong, and while something else is done. `notice` tells people what takes so long, in Russian. */
  async function attempt(work: () => Promise<void>, notice = ''): Promise<void> {
    if (current().busy) throw new Error(BUSY);
    change({ busy: true, error: '', ...(notice && { notice }) });
    try {
      await settled();
      await work();
    } finally {
      change({ busy: false, ...(notice && current().notice === notice && { notice: '' }) });
    }
  }

  return {
    current,
    watch,
    report,
    attempt,

    /** Says what goes wrong. Does nothing while something else is done. */
    async act(work: () => Promise<void>, notice?: string): Promise<void> {
      if (!current().busy) await attempt(work, notice).catch(report);
    },

    tell: (notice: string) => change({ notice }),
    complain: (error: string) => change({ error }),

    /** Takes back all that was said, or that `text` alone. */
    hush(text?: string): void {
      const rest = (said: string) => (text === undefined || said === text ? '' : said);
      change({ error: rest(current().error), notice: rest(current().notice) });
    },
  };
}
