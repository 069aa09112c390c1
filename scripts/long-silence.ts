// A thread that never leaves a loop can't end its own test. Once nothing else is left, this names its file, and ends the run.
import type { Reporter, TestModule, Vitest } from 'vitest/node';

export default class LongSilence implements Reporter {
  private readonly running = new Set<string>();
  private vitest!: Vitest;
  private end?: NodeJS.Timeout;

  onInit(vitest: Vitest): void {
    this.vitest = vitest;
  }

  onTestModuleQueued({ relativeModuleId }: TestModule): void {
    this.running.add(relativeModuleId);
    this.listen();
  }

  onTestModuleEnd({ relativeModuleId }: TestModule): void {
    this.running.delete(relativeModuleId);
    this.listen();
  }

  onTestCaseResult(): void {
    this.listen();
  }

  onTestRunEnd(): void {
    clearTimeout(this.end);
  }

  private listen(): void {
    clearTimeout(this.end);
    // A test says nothing for as long as it may take.
    this.end = setTimeout(() => this.giveUp(), 1.2 * this.vitest.config.testTimeout);
  }

  private giveUp(): void {
    console.error(`These never came to their end: ${[...this.running].join(', ')}`);
    process.exitCode = 1;
    // Asked a second time, it doesn't wait for the threads.
    for (const _ of [1, 2]) void this.vitest.cancelCurrentRun('test-failure');
  }
}
