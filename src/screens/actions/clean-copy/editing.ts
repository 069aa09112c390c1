import { isAbortError } from '@/basics/abort';
import type { Size } from '@/basics/fitted-size';
import { createListeners } from '@/basics/listeners';
import { type CleanCopyRegion, cleanCopyRegions, MOST_REGIONS } from './private-data';
import { type CleanCopyRect, normalizeCleanCopyRect } from './rectangles';
import { type CleanCopyInput, type CleanCopyResult, type CleanCopySession, createCleanCopySession } from './session';

type Regions = readonly CleanCopyRegion[];

export type CleanCopyState = {
  /** One thing at a time: only in "ready" can something else begin. */
  phase: 'loading' | 'ready' | 'recognizing' | 'rendering';
  /** The photo in work, once it is prepared. */
  photo?: Pick<CleanCopySession, 'previewUri' | 'width' | 'height'>;
  /** The photo is on the screen: nobody covers what they don't see. */
  isShown: boolean;
  regions: Regions;
  /** What `undo` goes back to, the last one first to return. */
  earlier: readonly Regions[];
  isDrawing: boolean;
  error: string;
  /** After a recognition: what it could read. */
  reading?: { languages: readonly string[]; isLimited: boolean };
  /** The window is to be shown. */
  isOpen: boolean;
};

export type CleanCopyEditing = ReturnType<typeof createCleanCopyEditing>;

/** Whether something can be changed or begun. */
export const isEditable = ({ phase, isShown, isOpen }: CleanCopyState) => isOpen && phase === 'ready' && isShown;

const MOST_EARLIER = 20;
/** On the screen. A shorter one was a tap. */
const SHORTEST_DRAWN = 3;
const UNREADABLE = 'Не удалось открыть фото. Попробуйте JPG или PNG.';

/** The work on one clean copy, from the photo to the result. */
export function createCleanCopyEditing() {
  const listeners = createListeners();
  const creation = new AbortController();
  let state: CleanCopyState = {
    phase: 'loading',
    isShown: false,
    regions: [],
    earlier: [],
    isDrawing: false,
    error: '',
    isOpen: true,
  };
  let session: CleanCopySession | undefined;
  let work: AbortController | undefined;
  /** What is handed over when the window has gone. */
  let pending: CleanCopyResult | undefined;
  let drawn = 0;

  const set = (more: Partial<CleanCopyState>) => {
    state = { ...state, ...more };
    listeners.notify();
  };
  const replace = (regions: Regions) =>
    set({ regions: regions.slice(0, MOST_REGIONS), earlier: [...state.earlier, state.regions].slice(-MOST_EARLIER) });
  const change = (regions: Regions) => {
    if (isEditable(state)) replace(regions);
  };

  /** Closing aborts what runs: `finish` gets no result then, and `discard` does. */
  async function run<Result>(
    phase: 'recognizing' | 'rendering',
    failure: string,
    operation: (session: CleanCopySession, signal: AbortSignal) => Promise<Result>,
    finish: (result: Result) => void,
    discard?: (result: Result) => void,
  ): Promise<void> {
    if (!isEditable(state) || !session) return;
    work = new AbortController();
    const { signal } = work;
    set({ phase, isDrawing: false, error: '' });
    try {
      const result = await operation(session, signal);
      if (signal.aborted) discard?.(result);
      else finish(result);
    } catch (error) {
      if (!signal.aborted && !isAbortError(error)) set({ error: failure });
    }
    if (state.isOpen) set({ phase: 'ready' });
  }

  /** Without a copy also one that is pending is given up. */
  function close(copy?: CleanCopyResult): void {
    if (!state.isOpen) {
      (copy ?? take())?.dispose();
      return;
    }
    pending = copy;
    work?.abort();
    creation.abort();
    session?.dispose();
    set({ isOpen: false });
  }

  function take(): CleanCopyResult | undefined {
    const copy = pending;
    pending = undefined;
    return copy;
  }

  return {
    state: () => state,
    watch: listeners.add,
    close,
    /** The copy belongs to whoever takes it. */
    take,

    async open(input: CleanCopyInput): Promise<void> {
      if (!state.isOpen) return;
      try {
        const opened = await createCleanCopySession(input, creation.signal);
        if (!state.isOpen) return opened.dispose();
        session = opened;
        const { previewUri, width, height } = opened;
        set({ phase: 'ready', photo: { previewUri, width, height } });
      } catch (error) {
        if (!state.isOpen) return;
        const isTooLarge = error instanceof Error && error.message === 'CLEAN_COPY_TOO_LARGE';
        set({ phase: 'ready', error: isTooLarge ? 'Выберите фото до 20 МБ и 64 мегапикселей.' : UNREADABLE });
      }
    },
    shown: () => set({ isShown: true }),
    notShown: () => set({ isShown: false, error: UNREADABLE }),

    recognize: () =>
      run(
        'recognizing',
        'Распознавание не удалось. Можно закрыть области вручную.',
        (session, signal) => session.recognize(signal),
        ({ blocks, languages, limitedLanguages: isLimited }) => {
          const { width, height } = state.photo!;
          const own = state.regions.filter(({ kind }) => kind === 'manual');
          replace([...own, ...cleanCopyRegions(blocks, width, height)]);
          set({ reading: { languages, isLimited } });
        },
      ),
    /** Draws the copy and closes with it. */
    render: () =>
      run(
        'rendering',
        'Не удалось подготовить чистую копию.',
        (session, signal) => {
          const covered = state.regions.filter(({ selected }) => selected).map(({ rect }) => rect);
          return session.render(covered, signal);
        },
        close,
        copy => copy.dispose(),
      ),

    toggleDrawing() {
      if (isEditable(state)) set({ isDrawing: !state.isDrawing });
    },
    /** `size`: the photo's on the screen. */
    draw(rect: CleanCopyRect | undefined, size: Size) {
      const place = normalizeCleanCopyRect(rect);
      if (!place || state.regions.length >= MOST_REGIONS) return;
      if (place.width * size.width < SHORTEST_DRAWN || place.height * size.height < SHORTEST_DRAWN) return;
      change([...state.regions, { id: `manual-${++drawn}`, kind: 'manual', rect: place, selected: true }]);
    },
    toggle: (id: string) =>
      change(state.regions.map(region => (region.id === id ? { ...region, selected: !region.selected } : region))),
    remove: (id: string) => change(state.regions.filter(region => region.id !== id)),
    selectAll: () => change(state.regions.map(region => ({ ...region, selected: true }))),
    clear: () => change([]),
    undo() {
      const regions = state.earlier.at(-1);
      if (regions && isEditable(state)) set({ regions, earlier: state.earlier.slice(0, -1) });
    },
  };
}
