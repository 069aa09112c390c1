import { performance } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import type { locationModule } from './expo-location';
import type { noticeModules } from './expo-notices';
import type { Hand, Target } from './hand';
import type { Internet } from './internet';
import type { ReactInstance } from './react-instance';
import { spokenStops } from './screen-reader';
import type { ShadowTree } from './shadow-tree';
import type { Surroundings } from './surroundings';
import type { webrtcModule } from './webrtc';

type Phone = {
  instance: ReactInstance;
  tree: ShadowTree;
  hand: Hand;
  around: Surroundings;
  internet: Internet;
  notices: ReturnType<typeof noticeModules>;
  calls: ReturnType<typeof webrtcModule>;
  location: ReturnType<typeof locationModule>;
  offer(file: string): string;
  picture(): string;
  runTask(name: string): Promise<unknown>;
  showApp(): void;
};

const A_MOMENT_MS = 80;
const A_WHILE_MS = 1000;

/** What somebody does with their phone, and what the phone does by itself. A test calls it from outside. */
export function ownerActions({
  instance,
  tree,
  hand,
  around,
  internet,
  notices,
  calls,
  location,
  offer,
  picture,
  runTask,
  showApp,
}: Phone) {
  const ready = (target: Target) => {
    const found = hand.find(target);
    return found && hand.isReady(found) ? found : undefined;
  };
  return {
    read: () => hand.read(),
    /** What a screen reader says in front, a line for each stop. */
    listen: () => spokenStops(tree.surfaces().at(-1)!),
    spilled: (target: Target) => hand.spilled(target),
    /** A page that looks like the screen. */
    picture,
    find: (target: Target) => hand.find(target) !== undefined,
    /** Where it lies on the screen. */
    place(target: Target) {
      const found = hand.find(target);
      return found && tree.frameOf(found);
    },
    keyboardTop: () => tree.keyboardTop,
    value(target: Target) {
      const field = hand.find(target);
      return field && hand.valueOf(field);
    },
    async press(target: Target, holdMs?: number) {
      const found = ready(target);
      // A person doesn't hit what is only just being drawn, or about to be replaced.
      await wait(A_MOMENT_MS);
      if (!found || ready(target)?.tag !== found.tag) return false;
      return hand.press(found, holdMs);
    },
    async type(target: Target, text: string) {
      const found = ready(target);
      if (found) await hand.type(found, text);
      return found !== undefined;
    },
    /** A finger draws up what lies in the middle of the screen. */
    scroll: (points: number) => hand.scroll(points),
    /** The key or gesture that leads back. The keyboard goes first, then a window above the app. */
    goBack() {
      if (tree.hasKeyboard) return tree.showKeyboard(false);
      const front = tree.surfaces().at(-1)!;
      if (front.name === 'RCTModalHostView') tree.dispatch(front, 'topRequestClose', {});
      else instance.emit('hardwareBackPress');
    },
    leave: () => around.show(false),
    /** Until the app has had next to nothing to do for a while, however slow the machine is. */
    async untilIdle() {
      for (let isBusy = true; isBusy; ) {
        const before = performance.eventLoopUtilization();
        await wait(A_WHILE_MS);
        isBusy = performance.eventLoopUtilization(before).utilization > 0.1;
      }
    },
    comeBack() {
      showApp();
      around.show(true);
    },

    allow: (permission: string) => void around.permissions.set(permission, true),
    dialog: () => {
      const { title, message } = around.dialogs.at(-1) ?? {};
      return title === undefined && message === undefined ? undefined : { title, message };
    },
    answer: (button: string) => around.dialogs.at(-1)!.press(button),
    notices: () => notices.shown(),
    tapNotice: (title: string) => notices.tap(title),
    badge: () => around.badge,
    hears: () => calls.receives('heard'),
    async sees() {
      const nodes = tree.roots.flatMap(root => [...root.all()]);
      return nodes.some(({ props }) => calls.isReceived(props.streamURL)) && calls.receives('seen');
    },
    /** Its owner carries it there. */
    move: location.move,
    runTask,
    setNetwork(isConnected: boolean) {
      internet.isConnected = isConnected;
    },

    willPick: (file: string) => void around.gallery.push(file),
    hasPicked: () => around.gallery.length === 0,
    /** From now on it draws only so many pictures a second, as an old phone does. */
    slowDown(pictures: number) {
      instance.frameMs = 1000 / pictures;
    },
    runOutOfMemory() {
      around.isCrowded = true;
    },
    /** The addresses of what the app has handed to others. */
    shared: () => around.shared,
    /** Another app hands over a file of text. */
    share: (file: string) => instance.emit('url', { url: offer(file) }),
  };
}

export type OwnerActions = ReturnType<typeof ownerActions>;
