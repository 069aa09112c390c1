import { setTimeout as wait } from 'node:timers/promises';
import type { ReactInstance } from './react-instance';

export type Dialog = { title?: string; message?: string; press(button: string): void };

/** What the test reads and changes of the phone around the app. */
export type Surroundings = {
  state: 'active' | 'background';
  /** The app comes to the front, or leaves it. */
  show(isInFront: boolean): void;
  /** Native modules hear of it before the app does. */
  followers: ((isInFront: boolean) => void)[];
  /**
   * Something of the system covers the app until its owner has answered. The answer reaches the app before it is in front
   * again.
   */
  away<Answer>(answer: () => Answer): Promise<Answer>;
  dialogs: Dialog[];
  /** Whether the clock above the app is white. */
  hasLightBar: boolean;
  link: string | null;
  opened: string[];
  /** What its owner allows when asked. */
  permissions: Map<string, boolean>;
  shared: string[];
  /** What other apps have shared into this one. */
  received: { value: string; shareType: string; mimeType?: string }[];
  /** The number on the app's icon. */
  badge: number;
  /** The files that its owner takes when the next picker opens. */
  gallery: string[];
  /** The camera leaves no memory for the app. */
  isCrowded: boolean;
};

const GLANCE_MS = 20;

export function createSurroundings(instance: ReactInstance, isHidden: boolean): Surroundings {
  const around: Surroundings = {
    state: isHidden ? 'background' : 'active',
    show(isInFront) {
      around.state = isInFront ? 'active' : 'background';
      for (const follow of around.followers) follow(isInFront);
      if (isInFront) instance.setPaused(false);
      instance.emit('appStateDidChange', { app_state: around.state });
      if (!isInFront) instance.setPaused(true);
    },
    async away(answer) {
      around.show(false);
      await wait(GLANCE_MS);
      const given = answer();
      void wait(GLANCE_MS).then(() => around.show(true));
      return given;
    },
    followers: [],
    dialogs: [],
    hasLightBar: false,
    link: null,
    opened: [],
    permissions: new Map(),
    shared: [],
    received: [],
    badge: 0,
    gallery: [],
    isCrowded: false,
  };
  return around;
}
