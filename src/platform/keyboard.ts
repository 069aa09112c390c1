import { type KeyboardEvent, Keyboard as system } from 'react-native';

export type Keyboard = {
  /** How far the on-screen keyboard's upper edge lies below the window's top; null while no keyboard is shown. */
  readonly top: number | null;
  /** Called after each change. Gives back the function that ends it. */
  watch(listener: (top: number | null) => void): () => void;
  dismiss(): void;
};

const topOf = (frame: KeyboardEvent['endCoordinates'] | undefined) =>
  frame && frame.height > 0 ? frame.screenY : null;

export const keyboard: Keyboard = {
  get top() {
    return topOf(system.metrics());
  },
  watch(listener) {
    const subscriptions = [
      system.addListener('keyboardDidShow', event => listener(topOf(event.endCoordinates))),
      system.addListener('keyboardDidChangeFrame', event => listener(topOf(event.endCoordinates))),
      system.addListener('keyboardDidHide', () => listener(null)),
    ];
    return () => {
      for (const subscription of subscriptions) subscription.remove();
    };
  },
  dismiss: () => system.dismiss(),
};
