import {
  type ComponentProps,
  createContext,
  type RefObject,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { ScrollView, type View } from 'react-native';
import { within } from '@/basics/within';
import { keyboard } from '@/platform/keyboard';
import { placeOf } from '@/platform/view-place';
import { watchWindowSize } from '@/platform/window-size';
import { AppTextInput } from '../text/app-text-input';
import { createLatestFrame } from './latest-frame';

const MARGIN = 12;

/**
 * Where to scroll so that a field is seen with a margin around it; undefined while it is, or when the sizes are of no use.
 * The field's place is that in the whole content, `viewport` the height of what can be seen of it.
 */
export function serviceKeyboardOffset(
  { top, height }: { top: number; height: number },
  offset: number,
  viewport: number,
  margin = MARGIN,
): number | undefined {
  if (![top, height, offset, viewport, margin].every(Number.isFinite) || height <= 0 || viewport <= 0) return undefined;
  const edge = within(margin, 0, viewport / 4);
  const seenTop = top - offset;
  const seenBottom = seenTop + height;
  const isAbove = seenTop < edge;
  const isBelow = seenBottom > viewport - edge;
  // Of one that fills the view, the device shows the line that is written.
  if (isAbove === isBelow) return undefined;
  const isTooHigh = height > viewport - 2 * edge;
  return Math.max(0, isAbove === isTooHigh ? offset + seenBottom - viewport + edge : top - edge);
}

/** Scrolls the view around to a part of it. */
export const RevealPart = createContext<(part: View) => void>(() => {});

/** How far `scroll` stands is measured, too: its events tell of that only later, and a page that grew short has moved by itself. */
export async function scrollToPart(scroll: ScrollView | null, part: View): Promise<void> {
  const window = scroll?.getNativeScrollRef();
  const content = contentOf(scroll);
  if (!scroll || !window || !content) return;
  const [view, start, place] = await Promise.all([placeOf(window), placeOf(content), placeOf(part)]);
  const next = serviceKeyboardOffset({ top: place.y - start.y, height: place.height }, view.y - start.y, view.height);
  // A window that closes meanwhile gives back the focus, which would end a glide half way.
  if (next !== undefined) scroll.scrollTo({ y: next, animated: false });
}

type ServiceScrollViewProps = ComponentProps<typeof ScrollView> & {
  ref?: RefObject<ScrollView | null>;
  keyboardAvoidanceEnabled?: boolean;
};

/** Scrolls the text field that has the focus to where the keyboard leaves it in sight. */
export function ServiceScrollView({
  ref,
  keyboardAvoidanceEnabled = true,
  onFocus,
  onScroll,
  onLayout,
  onContentSizeChange,
  ...rest
}: ServiceScrollViewProps) {
  const own = useRef<ScrollView>(null);
  useImperativeHandle(ref, () => own.current!);
  const [revealer] = useState(() => createRevealer(own));
  useLayoutEffect(() => revealer.mount(), [revealer]);
  useLayoutEffect(() => revealer.enable(keyboardAvoidanceEnabled), [revealer, keyboardAvoidanceEnabled]);
  return (
    <RevealPart.Provider value={revealer.show}>
      <ScrollView
        scrollEventThrottle={32}
        {...rest}
        ref={own}
        onFocus={event => {
          revealer.reveal();
          onFocus?.(event);
        }}
        onScroll={event => {
          revealer.scrolled(event.nativeEvent.contentOffset.y);
          onScroll?.(event);
        }}
        onLayout={event => {
          revealer.reveal();
          onLayout?.(event);
        }}
        onContentSizeChange={(width, height) => {
          revealer.reveal();
          onContentSizeChange?.(width, height);
        }}
      />
    </RevealPart.Provider>
  );
}

function createRevealer(view: RefObject<ScrollView | null>) {
  const frame = createLatestFrame();
  let isMounted = false;
  let isEnabled = false;
  let keyboardTop: number | null = null;
  let offset = 0;

  const reveal = () => {
    if (!isMounted || !isEnabled) return;
    frame.request(isLatest => {
      const scroll = view.current;
      const content = contentOf(scroll);
      const field = focusedField();
      if (!scroll || !content || !field || !holds(content, field)) return;
      const isCurrent = () =>
        isLatest() && view.current === scroll && contentOf(scroll) === content && focusedField() === field;
      field.measureLayout(content, async (_left, top, _width, height) => {
        const window = scroll.getNativeScrollRef();
        if (!isCurrent() || !window) return;
        const { y, height: shown } = await placeOf(window);
        if (!isCurrent() || shown <= 0) return;
        const visible = keyboardTop === null ? shown : within(keyboardTop - y, 0, shown);
        const next = serviceKeyboardOffset({ top, height }, offset, visible);
        if (next !== undefined && Math.abs(next - offset) > 0.5) scroll.scrollTo({ y: next, animated: true });
      });
    });
  };
  const follow = (top: number | null) => {
    keyboardTop = top;
    // What was scrolled for the keyboard stays there when it leaves.
    if (top === null) frame.cancel();
    else reveal();
  };
  return {
    reveal,
    show: (part: View) => void scrollToPart(view.current, part),
    scrolled(y: number) {
      offset = y;
    },
    enable(next: boolean) {
      isEnabled = next;
      if (next) reveal();
      else frame.cancel();
    },
    mount() {
      isMounted = true;
      keyboardTop = keyboard.top;
      const endings = [keyboard.watch(follow), watchWindowSize(reveal)];
      return () => {
        isMounted = false;
        frame.cancel();
        for (const end of endings) end();
      };
    },
  };
}

type HostView = View & { contains?: (other: unknown) => boolean };

/** What scrolls inside. Its getter is missing in the types. */
function contentOf(scroll: ScrollView | null): HostView | null {
  return (scroll as unknown as { getInnerViewRef(): HostView | null } | null)?.getInnerViewRef() ?? null;
}

/** Text fields in a browser know only the older name. */
function focusedField(): View | null {
  const fields = AppTextInput.State as { currentlyFocusedInput?(): unknown; currentlyFocusedField(): unknown };
  return (
    fields.currentlyFocusedInput ? fields.currentlyFocusedInput() : fields.currentlyFocusedField()
  ) as View | null;
}

/** A browser measures any two elements against each other, also a field of the page behind. */
function holds(content: HostView, field: View): boolean {
  return content.contains?.(field) ?? true;
}
