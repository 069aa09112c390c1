import type { RefObject } from 'react';
import type { View } from 'react-native';

/** Takes the keyboard's focus into a window that was just shown, unless it is there already. Android does that by itself. */
export function focusInto(_part: View | null): void {}

/** Gives the focus back to where it was when a part came, unless something else has it once the part has left. */
export function useFocusReturn(_isThere: boolean): void {}

/** A browser takes the focus from a button that can't be pressed while its work lasts: afterwards it is there again. */
export function useFocusAfterWork(_isBusy: boolean): void {}

/**
 * For what opens above other content of the same window: the focus goes in, and back to where it was when the part
 * leaves. The first part of a new window passes false: there the window does both.
 */
export function useFocusInside(_part: RefObject<View | null>, _isWanted = true): void {}

/**
 * Called when a window opens, which gives the focus back when it has left: in a browser what has it may be a photo that was
 * looked at long ago, and the chat would go back there.
 */
export function returnFocusInPlace(): void {}

/** Properties of a menu's box: the arrow keys go from item to item. */
export const menuKeys: object | undefined = undefined;

/** Properties of what only a finger or a mouse may find. A browser's window offers the focus to everything in it. */
export const neverFocused: object | undefined = undefined;
