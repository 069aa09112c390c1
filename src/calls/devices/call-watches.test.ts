import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setNativeCallActivityVisible } from '@/android/reception/reception-state';
import { appState } from '@/platform/app-state.memory';
import { devicePermissions } from '@/platform/device-permission.memory';
import { network } from '@/platform/network-state.memory';
import { callEnvironment } from './call-environment';
import { beginCallPermission } from './call-permission';
import { getCamera } from './capture';
import { watchCallNetwork } from './network-watch';

let told: string[] = [];
let stop = () => {};

beforeEach(() => {
  vi.useFakeTimers();
  told = [];
  stop = callEnvironment({
    visible: () => told.push('visible'),
    background: isHidden => told.push(isHidden ? 'hidden' : 'shown'),
    awake: () => {},
  });
});
afterEach(() => {
  stop();
  appState.change('active');
  setNativeCallActivityVisible(false);
  vi.useRealTimers();
});

test('a call hears of the way to the background and back', () => {
  appState.change('background');
  appState.change('active');
  expect(told).toEqual(['hidden', 'shown', 'visible']);
  stop();
  appState.change('background');
  expect(told).toHaveLength(3);
});

test('the question for a permission is no such way, also when it ends out of sight', () => {
  const finish = beginCallPermission(true);
  appState.change('background');
  finish(false);
  appState.change('active');
  expect(told).toEqual([]);
  appState.change('background');
  expect(told).toEqual(['hidden']);
});

test('a device opened out of sight asks nothing, and hides no way back', async () => {
  devicePermissions.granted.add('camera');
  appState.change('background');
  await getCamera();
  appState.change('active');
  expect(told).toEqual(['hidden', 'shown', 'visible']);
});

test.each([
  [500, ['shown', 'visible']],
  [1000, ['hidden', 'shown', 'visible']],
])('the phone’s call screen hands over to the app within %i ms', (time, expected) => {
  setNativeCallActivityVisible(true);
  appState.change('background');
  told = [];
  setNativeCallActivityVisible(false);
  vi.advanceTimersByTime(time);
  appState.change('active');
  expect(told).toEqual(expected);
});

test('a new path is looked for on another network and when the network returns', () => {
  const changed = vi.fn();
  const unwatch = watchCallNetwork(changed);
  const counts = ['wifi', 'wifi', 'cellular', 'none', 'cellular', 'cellular'].map(type => {
    network.change({ connected: type !== 'none', type });
    return changed.mock.calls.length;
  });
  expect(counts).toEqual([0, 0, 1, 1, 2, 2]);
  unwatch();
  network.change({ connected: true, type: 'wifi' });
  expect(changed).toHaveBeenCalledTimes(2);
});
