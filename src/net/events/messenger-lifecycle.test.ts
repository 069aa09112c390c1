import { afterEach, expect, test, vi } from 'vitest';
import type { AndroidRuntimeEvents } from '@/native/android-runtime';
import { provideNativeModule } from '@/native/find-module.memory';
import { appState } from '@/platform/app-state.memory';
import { watchMessengerLifecycle } from './messenger-lifecycle';

const MODULE = 'RuzeZivuvorIzovera';
afterEach(() => provideNativeModule(MODULE, null));

test('news for one inbox wakes that inbox, all else wakes everything, until the watch ends', () => {
  let tell = (_event: AndroidRuntimeEvents['wake']) => {};
  const remove = vi.fn();
  provideNativeModule(MODULE, {
    addListener: (_event: 'wake', listener: typeof tell) => {
      tell = listener;
      return { remove };
    },
    receptionTrace: () => Promise.reject(new Error('full')),
  });
  const calls: string[] = [];
  const stop = watchMessengerLifecycle({ wake: () => calls.push('wake'), inbox: topic => calls.push(topic) });
  for (const topic of ['personal', 'groups', 'ready', 'push-token']) tell({ topic });
  appState.change('background');
  appState.change('active');
  expect(calls).toEqual(['personal', 'groups', 'wake', 'wake', 'wake']);
  stop();
  appState.change('background');
  appState.change('active');
  expect(remove).toHaveBeenCalled();
  expect(calls).toHaveLength(5);
});
