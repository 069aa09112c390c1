import { nativeReceptionTrace } from '@/net/events/reception-trace';

/** Notes in the phone's diagnostics when a step begins and when it is done. */
export async function traced<Result>(step: string, run: () => Promise<Result>): Promise<Result> {
  nativeReceptionTrace(`js-${step}-start`);
  const result = await run();
  nativeReceptionTrace(`js-${step}-done`);
  return result;
}
