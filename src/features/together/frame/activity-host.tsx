import {
  createContext,
  type ReactNode,
  type RefObject,
  useCallback,
  useContext,
  useLayoutEffect,
  useMemo,
  useState,
} from 'react';
import { ignoreClicksFromBefore } from '@/ui/kit/windows/stray-clicks';
import { TogetherToolModal } from '@/ui/kit/windows/tool-host';
import { UpdatesPanel } from './panels';

type Heading = { scene: string | undefined; title: string | undefined };
type Overlay = { children: ReactNode; close: () => void };

/** What an activity offers to the pages in it. A token stands for the component that says something. */
type ActivityHost = {
  /** The latest that is set is shown; without `value` it is taken back. */
  heading(token: object, value?: Heading): void;
  show(token: object, overlay: Overlay): void;
  hide(token: object): void;
  updates: RefObject<(() => void) | null>;
  back: RefObject<(() => boolean) | null>;
};

export const ActivityScreenContext = createContext<ActivityHost | undefined>(undefined);

type Entry<Value> = { token: object; value: Value };

/** Keeps what the pages of one activity say. */
export function useActivityHost() {
  const [headings, setHeadings] = useState<readonly Entry<Heading>[]>([]);
  const [overlay, setOverlay] = useState<Entry<Overlay>>();
  // The same for good: a new one would make all pages say everything again.
  const [host] = useState<ActivityHost>(() => ({
    heading(token, value) {
      setHeadings(known => {
        if (!value) return known.filter(entry => entry.token !== token);
        const isKnown = known.some(entry => entry.token === token);
        const entry = { token, value };
        return isKnown ? known.map(other => (other.token === token ? entry : other)) : [...known, entry];
      });
    },
    show: (token, value) => setOverlay({ token, value }),
    hide: token => setOverlay(known => (known?.token === token ? undefined : known)),
    updates: { current: null },
    back: { current: null },
  }));
  return { host, heading: headings.at(-1)?.value, overlay: overlay?.value };
}

/** Holds `value` in `holder` while the component is there, unless another one has taken its place. */
export function useHeld<Value>(holder: RefObject<Value | null> | undefined, value: Value | null | undefined): void {
  useLayoutEffect(() => {
    if (!holder || !value) return;
    holder.current = value;
    return () => {
      if (holder.current === value) holder.current = null;
    };
  }, [holder, value]);
}

function useOverlay(overlay: Overlay | undefined): void {
  const host = useContext(ActivityScreenContext);
  const [token] = useState(() => ({}));
  useLayoutEffect(() => {
    if (overlay) host?.show(token, overlay);
    else host?.hide(token);
  }, [host, token, overlay]);
  useLayoutEffect(() => () => host?.hide(token), [host, token]);
}

/** Says which page this is: the activity draws its head by that. */
export function useActivityHeading(scene?: string, title?: string): void {
  const host = useContext(ActivityScreenContext);
  const [token] = useState(() => ({}));
  useLayoutEffect(() => host?.heading(token, { scene, title }), [host, token, scene, title]);
  useLayoutEffect(() => () => host?.heading(token), [host, token]);
}

/** The page answers the bell in the head. */
export function useActivityUpdates(open: (() => void) | null | undefined): void {
  useHeld(useContext(ActivityScreenContext)?.updates, open);
}

/** The page is asked first when somebody goes back; it says true if it did that. */
export function useActivityBack(handler: (() => boolean) | null | undefined): void {
  useHeld(useContext(ActivityScreenContext)?.back, handler);
}

/** What the bell in the head shows. */
export function useActivityUpdateContent(content: ReactNode): void {
  const [isOpen, setOpen] = useState(false);
  const open = useCallback(() => setOpen(true), []);
  useActivityUpdates(content === null || content === undefined ? null : open);
  useOverlay(
    useMemo(() => {
      if (!isOpen) return undefined;
      const close = () => setOpen(false);
      return { close, children: <UpdatesPanel close={close}>{content}</UpdatesPanel> };
    }, [isOpen, content]),
  );
}

/** Something over the whole activity; in a window of its own outside of all. */
export function ActivityOverlay({ children, onClose }: { children?: ReactNode; onClose: () => void }) {
  const isInside = !!useContext(ActivityScreenContext);
  useOverlay(useMemo(() => ({ children, close: onClose }), [children, onClose]));
  useLayoutEffect(() => {
    ignoreClicksFromBefore();
    return ignoreClicksFromBefore;
  }, []);
  return isInside ? null : <TogetherToolModal onRequestClose={onClose}>{children}</TogetherToolModal>;
}
