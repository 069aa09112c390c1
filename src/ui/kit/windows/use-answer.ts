import { type Notice, useNotice, useTask } from '../hooks/use-task';

type Answer = {
  isBusy: boolean;
  /** Why the last one didn't work, still to be translated. */
  notice: Notice | undefined;
  answer: (action: () => Promise<void>) => void;
};

/** Carries out one answer to a question at a time, and closes the question once it has worked. */
export function useAnswer(onClose: () => void, explain: (failure: unknown) => string): Answer {
  const { isBusy, run } = useTask();
  const [notice, say] = useNotice();
  const answer = (action: () => Promise<void>) =>
    void run(
      async () => {
        await action();
        onClose();
      },
      say,
      explain,
    );
  return { isBusy, notice, answer };
}
