import {
  type FocusEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useInsertionEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { UIManager, type View } from 'react-native';

const FOCUSABLE = 'a[href], button, input, select, textarea, [tabindex]:not([tabindex="-1"])';

/** By itself, a browser scrolls to what gets the focus. */
const IN_PLACE: FocusOptions = { preventScroll: true };

const controls = (part: HTMLElement) => [...part.querySelectorAll<HTMLElement>(FOCUSABLE)];

export function focusInto(part: View | null): void {
  const element = part as HTMLElement | null;
  if (element && !element.contains(document.activeElement)) controls(element)[0]?.focus();
}

const isLost = () => document.activeElement === document.body || document.activeElement === null;

export function useFocusReturn(isThere: boolean): void {
  const before = useRef<Element | null>(null);
  // A field that takes the focus by itself has it in every later effect.
  useInsertionEffect(() => {
    if (isThere) before.current = document.activeElement;
  }, [isThere]);
  // Not earlier: what lies below may be hidden until the part has left.
  useEffect(() => {
    if (!isThere) return;
    return () => {
      if (isLost() && before.current instanceof HTMLElement) before.current.focus(IN_PLACE);
    };
  }, [isThere]);
}

export function useFocusAfterWork(isBusy: boolean): void {
  const pressed = useRef<HTMLElement | null>(null);
  // Once it is drawn as disabled, nobody knows any more what had the focus. After a press with a finger nobody misses it.
  if (isBusy) pressed.current ??= document.querySelector<HTMLElement>(':is(button, [type=checkbox]):focus-visible');
  // Not earlier: until then what is drawn as enabled drops what is pressed.
  useEffect(() => {
    if (isBusy) return;
    if (isLost()) pressed.current?.focus(IN_PLACE);
    pressed.current = null;
  }, [isBusy]);
}

export function useFocusInside(part: RefObject<View | null>, isWanted = true): void {
  // Only the moment of opening counts.
  const [isThere] = useState(isWanted);
  useFocusReturn(isThere);
  useLayoutEffect(() => {
    if (isThere) focusInto(part.current);
  }, [isThere, part]);
}

function focusInPlace(element: HTMLElement): void {
  // Nothing had it. A page that can take it does so at each press beside a control, which ends what is drawn there.
  if (element === document.body) return;
  // What isn't a control takes it only so.
  if (element.tabIndex < 0) element.tabIndex = -1;
  element.focus(IN_PLACE);
}

export function returnFocusInPlace(): void {
  // The package's windows do it with this.
  Object.assign(UIManager, { focus: focusInPlace });
}

const STEPS: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const step = STEPS[event.key];
  if (!step) return;
  event.preventDefault();
  const items = controls(event.currentTarget);
  const index = items.indexOf(document.activeElement as HTMLElement);
  items.at((index + step) % items.length)?.focus();
}

export const menuKeys = { onKeyDown: moveFocus };

// The window then tries the next element.
export const neverFocused = { onFocus: (event: FocusEvent<HTMLElement>) => event.currentTarget.blur() };
