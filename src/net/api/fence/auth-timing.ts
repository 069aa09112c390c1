/** Times the steps that decide whether a write may leave. A trace of a media transfer is one. */
export type AuthTrace = { span(phase: 'auth-access' | 'auth-remote' | 'auth-local'): () => void };

/** Whatever happens to the trace, the step runs and its outcome counts. */
export async function measureMediaAuth<Result>(
  trace: AuthTrace | undefined,
  phase: Parameters<AuthTrace['span']>[0],
  step: () => Result | Promise<Result>,
): Promise<Result> {
  let end: (() => void) | undefined;
  try {
    end = trace?.span(phase);
  } catch {}
  try {
    return await step();
  } finally {
    try {
      end?.();
    } catch {}
  }
}
