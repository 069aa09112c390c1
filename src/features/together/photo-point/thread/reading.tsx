import { createContext, type ReactNode, useContext, useEffect, useRef, useState } from 'react';
import { View } from 'react-native';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';
import { keyboard } from '@/platform/keyboard';
import { placeOf } from '@/platform/view-place';
import { windowSize } from '@/platform/window-size';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

/** Nobody reads faster. Until then a photo that comes may have pushed everything down. */
const GLANCE_MS = 400;

type Reader = ReturnType<typeof createReader>;

/** Finds out which entries have come into sight, and tells of each once. */
function createReader(onRead: (entries: readonly ToolEntry[]) => void) {
  const waiting = new Map<View, ToolEntry>();
  const seen: ToolEntry[] = [];
  const tell = () => {
    if (seen.length) onRead(seen.splice(0));
  };
  return {
    tell,
    /** Waits until the middle of `view` is in sight. Gives back the function that ends it. */
    add(view: View, entry: ToolEntry): () => void {
      waiting.set(view, entry);
      return () => void waiting.delete(view);
    },
    look(): void {
      tell();
      const bottom = Math.min(windowSize().height, keyboard.top ?? Number.POSITIVE_INFINITY);
      for (const [view, entry] of waiting) {
        void placeOf(view).then(({ y, height }) => {
          const middle = y + height / 2;
          if (height > 0 && middle > 0 && middle < bottom && waiting.delete(view)) seen.push(entry);
        });
      }
    },
  };
}

const ReaderContext = createContext<Reader | undefined>(undefined);

type ReadingProps = {
  /** Nothing lies over the page. */
  isOpen: boolean;
  onRead: (entries: readonly ToolEntry[]) => void;
  children: ReactNode;
};

/** A page of which it is known what people have read. */
export function Reading({ isOpen, onRead, children }: ReadingProps) {
  const tell = useSteadyHandler(onRead);
  const [reader] = useState(() => createReader(tell));
  useEffect(() => {
    if (!isOpen) return;
    const glances = setInterval(reader.look, GLANCE_MS);
    return () => {
      clearInterval(glances);
      reader.tell();
    };
  }, [isOpen, reader]);
  return <ReaderContext.Provider value={reader}>{children}</ReaderContext.Provider>;
}

/** Stands around the words of an entry. */
export function Readable({ entry, children }: { entry: ToolEntry; children: ReactNode }) {
  const view = useRef<View>(null);
  const reader = useContext(ReaderContext);
  const key = entryKey(entry);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same entry is read once
  useEffect(() => reader?.add(view.current!, entry), [reader, key]);
  return (
    <View ref={view} collapsable={false}>
      {children}
    </View>
  );
}
