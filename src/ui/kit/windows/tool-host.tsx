import { createContext, type ReactNode, useContext, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { focusInto, useFocusInside } from '../keyboard/focus';
import { covered, coveredStyle } from './covered';
import { SequencedModal, type SequencedModalProps } from './sequenced-modal';
import { TogetherBackSurface } from './swipe-back';
import { WordsChat } from './unsent-words';

type BarStyle = SequencedModalProps['edgeToEdgeBarStyle'];

type OfferedLayer = {
  /** Whose layer it is: the same object for as long as it is open. */
  token: object;
  content: ReactNode;
  close: () => void;
  edgeToEdgeBarStyle: BarStyle;
};

/** One open tool. Its `id` keeps its view, and so its state, while it is updated or covered. */
export type ToolLayer = OfferedLayer & { id: number };

export type ToolHost = { show(layer: OfferedLayer): void; hide(token: object): void };

/** Where tools open; nothing where each opens a window of its own. */
export const ToolHostContext = createContext<ToolHost | undefined>(undefined);

/** Keeps the open tools of one window, the lowest first. */
export function useToolHost(): { tools: readonly ToolLayer[]; tool: ToolLayer | undefined; host: ToolHost } {
  const [tools, setTools] = useState<readonly ToolLayer[]>([]);
  // The same pair for good: a new one would make every tool register again, which draws the host again, and so on.
  const [host] = useState(() => {
    let lastId = 0;
    return {
      show(layer: OfferedLayer) {
        const id = ++lastId;
        setTools(known =>
          known.some(({ token }) => token === layer.token)
            ? known.map(each => (each.token === layer.token ? { ...layer, id: each.id } : each))
            : [...known, { ...layer, id }],
        );
      },
      hide(token: object) {
        setTools(known => known.filter(each => each.token !== token));
      },
    };
  });
  return { tools, tool: tools.at(-1), host };
}

/** The open tools on top of each other. Only the last is seen and used; the others wait as they were. */
export function ToolLayers({ tools }: { tools: readonly ToolLayer[] }) {
  return tools.map(({ id, content }, index) => (
    <Layer key={id} isActive={index === tools.length - 1} isLowest={index === 0}>
      {content}
    </Layer>
  ));
}

function Layer({ isActive, isLowest, children }: { isActive: boolean; isLowest: boolean; children: ReactNode }) {
  const part = useRef<View>(null);
  useFocusInside(part, !isLowest);
  return (
    <View
      ref={part}
      testID={isActive ? 'together-tool-active-layer' : 'together-tool-covered-layer'}
      style={[styles.layer, !isActive && [styles.hidden, coveredStyle]]}
      {...(!isActive && covered)}
    >
      {children}
    </View>
  );
}

type ToolModalProps = {
  children?: ReactNode;
  onRequestClose: () => void;
  edgeToEdgeBarStyle?: BarStyle;
  swipeBack?: boolean;
};

/** One tool over the whole window: a layer of the host around it, or a window of its own. */
export function TogetherToolModal({ children, onRequestClose, edgeToEdgeBarStyle, swipeBack = true }: ToolModalProps) {
  const host = useContext(ToolHostContext);
  const [token] = useState(() => ({}));
  // The host draws it elsewhere.
  const wordsChat = useContext(WordsChat);
  const content = useMemo(
    () => (
      <WordsChat.Provider value={wordsChat}>
        <TogetherBackSurface onBack={onRequestClose} enabled={swipeBack}>
          {children}
        </TogetherBackSurface>
      </WordsChat.Provider>
    ),
    [children, onRequestClose, swipeBack, wordsChat],
  );
  useLayoutEffect(() => {
    host?.show({ token, content, close: onRequestClose, edgeToEdgeBarStyle });
  }, [host, token, content, onRequestClose, edgeToEdgeBarStyle]);
  useLayoutEffect(() => () => host?.hide(token), [host, token]);
  if (host) return null;
  return (
    <SequencedModal
      transparent
      animationType="fade"
      edgeToEdgeBarStyle={edgeToEdgeBarStyle}
      onRequestClose={onRequestClose}
    >
      {content}
    </SequencedModal>
  );
}

/** Tools opened anywhere inside share one window, that of the outermost portal. */
export function TogetherToolsPortal({ children }: { children?: ReactNode }) {
  const outer = useContext(ToolHostContext);
  return outer ? children : <OwnPortal>{children}</OwnPortal>;
}

function OwnPortal({ children }: { children?: ReactNode }) {
  const { tools, tool, host } = useToolHost();
  const window = useRef<View>(null);
  return (
    <ToolHostContext.Provider value={host}>
      {children}
      <SequencedModal
        visible={!!tool}
        transparent
        animationType="fade"
        edgeToEdgeBarStyle={tool?.edgeToEdgeBarStyle}
        onRequestClose={tool?.close}
        onShow={() => focusInto(window.current)}
      >
        <View ref={window} style={styles.window}>
          <ToolLayers tools={tools} />
        </View>
      </SequencedModal>
    </ToolHostContext.Provider>
  );
}

const styles = StyleSheet.create({
  window: { flex: 1 },
  layer: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0 },
  hidden: { display: 'none' },
});
