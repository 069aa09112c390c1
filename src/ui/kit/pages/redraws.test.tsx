/*
 * Checks that parts of the kit skip needless drawing and still follow the theme. The mocked
 * `react-native` adds to one shared counter whenever a `View`, `Text` or `Pressable` is drawn.
 * Each case is mounted, left to settle and then put through two changes: one of the screen around
 * it, which must leave the counter at zero, and one of the theme, which must raise it.
 */
import { act, cleanup, render } from '@testing-library/react';
import { type ComponentType, type ReactNode, useState } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { LookProvider } from '../../theme/look';
import { saveThemePreference } from '../../theme/theme-preference';
import { TogetherBrandHeader } from '../brand/brand-footer';
import { Button } from '../controls/button';
import { MediaPermissionHelp } from '../notices/media-permission';
import { Avatar } from '../people/avatar';
import { CallAvatar } from '../people/call-avatar';

/**
 * Vitest moves `vi.mock` above the imports. An ordinary constant wouldn't exist yet when the
 * factory runs, so the counter is hoisted along with it.
 */
const drawn = vi.hoisted(() => ({ count: 0 }));

// Everything the kit draws is made of these: each counts its drawings.
vi.mock('react-native', async load => {
  const native = await load<Record<string, unknown>>();
  const counted = (name: string) => {
    const Original = native[name] as ComponentType<object>;
    return (props: object) => {
      drawn.count++;
      return <Original {...props} />;
    };
  };
  // The rest of the module stays real; the three counted names replace the originals because they
  // come after the spread.
  return { ...native, View: counted('View'), Text: counted('Text'), Pressable: counted('Pressable') };
});

afterEach(async () => {
  cleanup();
  // The preference outlasts the test. If it stayed at "dark", the next case would save the same
  // theme again and see no change.
  await saveThemePreference('gray-blue');
});

let change = () => {};

function Screen({ draw }: { draw: () => ReactNode }) {
  const [, setCount] = useState(0);
  // A number that grows is a new state each time, so React can't skip the drawing as it would for
  // an equal value.
  change = () => setCount(count => count + 1);
  return draw();
}

// As screens write them: with handlers that are new each time.
test.each<[string, () => ReactNode]>([
  [
    'Button',
    () => (
      <Button onPress={() => {}} icon="link">
        Go
      </Button>
    ),
  ],
  ['Avatar', () => <Avatar name="Anna" />],
  ['Avatar to touch', () => <Avatar name="Anna" peer="anna" onPress={() => {}} onPhotoChange={() => {}} />],
  ['CallAvatar', () => <CallAvatar name="Anna" />],
  ['MediaPermissionHelp', () => <MediaPermissionHelp />],
  ['TogetherBrandHeader', () => <TogetherBrandHeader />],
])('%s is drawn again for a new theme, not for a change around it', async (_, draw) => {
  render(<LookProvider>{() => <Screen draw={draw} />}</LookProvider>);
  // Lets work started by mounting finish, so that its drawings fall before the counter is reset.
  await act(async () => {});
  drawn.count = 0;
  // `Screen` calls `draw` again and so passes on new handlers; a count of zero shows that the
  // component didn't take them for a change.
  act(() => change());
  expect(drawn.count).toBe(0);
  await act(() => saveThemePreference('dark'));
  expect(drawn.count).toBeGreaterThan(0);
});
