import type { PressableProps } from 'react-native';

/** Of a browser. On a phone `key` is missing, and the system itself presses what has the focus. */
type KeyPress = { key?: string; repeat?: boolean; preventDefault(): void; currentTarget: { click(): void } };

/**
 * Makes a `Pressable` a box to tick, a switch, or one choice among several, also for screen readers and keyboards: browsers
 * read the state from `aria-checked` alone, and there only buttons know the space bar.
 */
export function choiceProps(accessibilityRole: 'checkbox' | 'radio' | 'switch', isChosen: boolean): PressableProps {
  const onKeyDown = (event: KeyPress) => {
    if (event.key !== ' ') return;
    event.preventDefault();
    if (!event.repeat) event.currentTarget.click();
  };
  return { accessibilityRole, 'aria-checked': isChosen, ...{ onKeyDown } };
}

/** Makes a button one that is on or off, also for screen readers: a browser tells `aria-pressed`, a phone only `selected`. */
export function pressedProps(isPressed: boolean | undefined): PressableProps {
  return { accessibilityState: { selected: isPressed }, ...{ 'aria-pressed': isPressed } };
}
