import { missingPart } from './outage';

/** By its name and its code callers tell what the browser itself says. */
type Failure = { message: string; name?: string; code?: unknown };
type Answer = { number: number; result?: unknown; failure?: Failure };
type Waiting = {
  operation: string;
  args: readonly unknown[];
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
};

// biome-ignore lint/suspicious/noExplicitAny: whoever names the operations knows their arguments
type Operations = { [name: string]: (...args: any[]) => unknown };

/** Calls an operation inside the worker, by name. */
export type CallWorker<Known extends Operations> = <Name extends keyof Known>(
  operation: Name,
  ...args: Parameters<Known[Name]>
) => Promise<Awaited<ReturnType<Known[Name]>>>;

/**
 * Work for one Web Worker, which starts with the first call. A worker that breaks fails all calls under way with the
 * text `broken`, and the next call starts a new one. From a worker that can't even start, `onPage` takes over for good: its
 * script may be out of reach at that moment, or gone from the server since the page was loaded. Work that no page can do fails
 * then like everything that wants a network.
 */
export function createWorkerCalls<Known extends Operations>(
  start: () => Worker,
  broken: string,
  onPage?: Known,
): CallWorker<Known> {
  const waiting = new Map<number, Waiting>();
  let worker: Worker | undefined;
  let hasAnswered = false;
  let isReplaced = false;
  let count = 0;

  const callOnPage = async (operation: string, args: readonly unknown[]) => onPage![operation]!(...args);

  function started(): Worker {
    const fresh = start();
    fresh.onmessage = (message: MessageEvent<Answer>) => {
      hasAnswered = true;
      const { number, result, failure } = message.data;
      const call = waiting.get(number);
      waiting.delete(number);
      if (failure === undefined) call?.resolve(result);
      else call?.reject(Object.assign(new Error(failure.message), failure));
    };
    fresh.onerror = event => {
      event.preventDefault();
      fresh.terminate();
      worker = undefined;
      isReplaced = !hasAnswered && onPage !== undefined;
      for (const { operation, args, resolve, reject } of waiting.values()) {
        if (isReplaced) callOnPage(operation, args).then(resolve, reject);
        else reject(hasAnswered ? new Error(broken) : missingPart());
      }
      waiting.clear();
    };
    return fresh;
  }

  const call = (operation: string, args: readonly unknown[]) =>
    new Promise((resolve, reject) => {
      worker ??= started();
      const number = ++count;
      waiting.set(number, { operation, args, resolve, reject });
      worker.postMessage({ number, operation, args });
    });
  return ((operation: string, ...args: unknown[]) =>
    isReplaced ? callOnPage(operation, args) : call(operation, args)) as CallWorker<Known>;
}

/** The other end, inside the worker: each call is answered under its number. */
export function answerWorkerCalls(operations: Operations): void {
  self.onmessage = async (message: MessageEvent<{ number: number; operation: string; args: unknown[] }>) => {
    const { number, operation, args } = message.data;
    try {
      self.postMessage({ number, result: await operations[operation]!(...args) });
    } catch (error) {
      self.postMessage({ number, failure: failureOf(error) });
    }
  };
}

function failureOf(error: unknown): Failure {
  if (!(error instanceof Error)) return { message: 'The work failed' };
  const { name, message } = error;
  return { name, message, ...('code' in error && { code: error.code }) };
}
