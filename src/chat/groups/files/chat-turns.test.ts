import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { GroupMediaReceiveQueue } from './chat-turns';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** Chats that note when they are let in, and stay until they are told to go. */
function newLine() {
  let isActive = true;
  const queue = new GroupMediaReceiveQueue(() => isActive);
  const running: string[] = [];
  const ends = new Map<string, () => void>();
  const owners = new Map<string, object>();
  return {
    queue,
    running,
    pause: () => {
      isActive = false;
    },
    wait(name: string, at: number, priority = 0) {
      const owner = owners.get(name) ?? {};
      owners.set(name, owner);
      const run = () => {
        running.push(name);
        return new Promise<void>(end => ends.set(name, end));
      };
      queue.set(owner, at, run, () => priority);
    },
    leave: (name: string) => queue.remove(owners.get(name)!),
    end: async (name: string) => {
      ends.get(name)!();
      await vi.advanceTimersByTimeAsync(0);
    },
  };
}

test('two fetch at once: the chat on screen first, then who has waited longest', async () => {
  const line = newLine();
  line.wait('a', 100);
  line.wait('b', 100);
  line.wait('gone', 100);
  await vi.advanceTimersByTimeAsync(50);
  line.wait('visible', 100, 1);
  // Asked for again, it keeps its place.
  line.wait('a', 100);
  line.leave('gone');
  await vi.advanceTimersByTimeAsync(50);
  expect(line.running).toEqual(['visible', 'a']);
  await line.end('a');
  expect(line.running).toEqual(['visible', 'a', 'b']);
});

test('the chat on screen does not keep the others waiting for ever', async () => {
  const line = newLine();
  for (const name of ['one', 'two']) line.wait(name, 0);
  await vi.advanceTimersByTimeAsync(0);
  line.wait('patient', 0);
  await vi.advanceTimersByTimeAsync(30_000);
  line.wait('visible', 0, 1);
  await line.end('one');
  expect(line.running.at(-1)).toBe('patient');
});

test('nobody is let in while files may not be fetched', async () => {
  const line = newLine();
  line.wait('a', 100);
  line.pause();
  await vi.advanceTimersByTimeAsync(1000);
  expect([line.running, vi.getTimerCount()]).toEqual([[], 0]);
});
