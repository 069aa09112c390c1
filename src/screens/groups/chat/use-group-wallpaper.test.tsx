import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { groupOf, newPerson } from '@/chat/groups/groups.fixture';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import type { GroupRuntimeNews } from '@/chat/groups/runtime/group-runtime';
import { provideGroups } from '@/chat/groups/runtime/use-groups';
import { useGroupWallpaper } from './use-group-wallpaper';

const runtime = vi.hoisted(() => ({ tell: (_: GroupRuntimeNews) => {} }));
vi.mock('@/chat/groups/runtime/group-runtime', () => ({
  attachGroupRuntime(listener: typeof runtime.tell) {
    runtime.tell = listener;
    return () => {};
  },
}));

test('a new wallpaper that the server could not give comes once it is back, and the last one stays until then', async () => {
  const pictures = ['first'];
  const wallpaper = async () => pictures.shift() ?? Promise.reject(new Error('No.'));
  const tell = (online: boolean) => act(async () => runtime.tell({ hub: { online } as GroupHub, error: '' }));
  provideGroups();
  await tell(true);
  const hub = { wallpaper } as unknown as GroupHub;
  const group = (wallpaperRevision: number) => groupOf([newPerson('Anna')], { hasWallpaper: true, wallpaperRevision });
  const { result, rerender } = renderHook(revision => useGroupWallpaper(hub, group(revision)), { initialProps: 1 });
  await act(async () => {});
  await act(async () => rerender(2));
  expect(result.current).toBe('first');
  await tell(false);
  pictures.push('second');
  await tell(true);
  expect(result.current).toBe('second');
});
