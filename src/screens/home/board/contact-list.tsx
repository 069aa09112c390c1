import type { LegendListRef } from '@legendapp/list/react-native';
import {
  type ReactElement,
  type ReactNode,
  type Ref,
  useCallback,
  useEffect,
  useImperativeHandle,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { Animated, type GestureResponderEvent, type ScrollView, StyleSheet, View } from 'react-native';
import type { Contact } from '@/model/contacts/contact-record';
import { appState } from '@/platform/app-state';
import { passingTaps } from '@/ui/kit/keyboard/passing-taps';
import { RowList } from '@/ui/kit/pages/row-list';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { ContactDragContext, createVirtualContactDrag, type VirtualContactDrag } from '../drag/contact-drag';
import { useStillList } from '../drag/use-still-list';
import { useListPlace } from '../home-view';
import type { ContactRecorder } from './contact-recorder';

// With the usual 250 a hard fling runs into blank space.
const DRAWN_AHEAD = 600;

export type ContactListHandle = {
  /** To the top, unless `y` says otherwise; as an animation, unless `animated` is false. */
  scrollTo(place: { y?: number; animated?: boolean }): void;
};

type ContactFlatListProps = {
  ref?: Ref<ContactListHandle> | undefined;
  contacts: readonly Contact[];
  /** Another function draws all rows again. */
  draw: (contact: Contact, place: number) => ReactNode;
  /** Draws what is dragged, for the copy under the finger. */
  drawLifted: (id: string) => ReactNode;
  recorder: ContactRecorder;
  header: ReactElement;
  footer?: ReactElement | undefined;
};

/** The board's list, in which contacts are dragged: those in the header as well as the rows. */
export function ContactFlatList({ ref, contacts, draw, drawLifted, recorder, header, footer }: ContactFlatListProps) {
  const place = useListPlace('offset');
  const viewport = useRef<View>(null);
  const list = useRef<LegendListRef>(null);
  const scroll = useRef<ScrollView>(null);
  const [drag] = useState(() =>
    createVirtualContactDrag({
      viewport: () => viewport.current,
      scroll() {
        const state = list.current?.getState();
        return {
          offset: state?.scroll ?? 0,
          contentHeight: state?.contentLength ?? 0,
          height: state?.scrollLength ?? 0,
        };
      },
      // The list's own scrolling prepares a longer way, and takes several times as long.
      scrollTo: offset => scroll.current?.scrollTo({ y: offset, animated: false }),
    }),
  );
  const stillness = useStillList(viewport, drag, recorder);
  const lifted = useSyncExternalStore(drag.watch, drag.lifted);
  useEffect(() => appState.watch(state => state !== 'active' && drag.cancel()), [drag]);
  useImperativeHandle(ref, () => ({ scrollTo: place => scroll.current?.scrollTo(place) }), []);
  return (
    <ContactDragContext.Provider value={drag}>
      <View ref={viewport} collapsable={false} {...touchesOf(drag)} style={styles.viewport}>
        <RowList
          ref={list}
          refScrollView={scroll}
          {...stillness}
          data={contacts}
          keyExtractor={keyOf}
          renderItem={useCallback(({ item, index }: { item: Contact; index: number }) => draw(item, index), [draw])}
          // Else the finger would lose what it touches.
          alwaysRender={lifted && { keys: [lifted.id] }}
          drawDistance={DRAWN_AHEAD}
          estimatedItemSize={uiSize(77)}
          // Else it would open below the favourites: they are measured after the rows.
          maintainVisibleContentPosition={false}
          {...place}
          ListHeaderComponent={header}
          ListFooterComponent={footer}
          {...passingTaps}
          tabIndex={-1}
          style={styles.viewport}
        />
        {lifted && (
          <Animated.View
            aria-hidden
            importantForAccessibility="no-hide-descendants"
            style={[
              styles.lifted,
              { left: lifted.place.x, top: lifted.place.y, width: lifted.place.width, height: lifted.place.height },
              { transform: [...drag.travel.getTranslateTransform(), { scale: 1.025 }] },
            ]}
          >
            {drawLifted(lifted.id)}
          </Animated.View>
        )}
      </View>
    </ContactDragContext.Provider>
  );
}

/** What the view around the list does with touches: it follows all of them, and takes those that drag something. */
function touchesOf(drag: VirtualContactDrag) {
  const follow = ({ nativeEvent: { pageX: x, pageY: y, touches } }: GestureResponderEvent) =>
    drag.move({ x, y }, touches.length);
  return {
    onMoveShouldSetResponderCapture: follow,
    onResponderMove: follow,
    onResponderRelease: drag.drop,
    onResponderTerminate: drag.cancel,
    onResponderTerminationRequest: () => !drag.isDragging(),
    onTouchEnd: drag.drop,
    onTouchCancel: drag.cancel,
    // Of a mouse, which has no touches.
    onPointerUp: drag.drop,
  };
}

function keyOf({ publicKey }: Contact): string {
  return publicKey;
}

const styles = StyleSheet.create({
  viewport: { flex: 1 },
  lifted: {
    position: 'absolute',
    pointerEvents: 'none',
    opacity: 0.88,
    elevation: 8,
    shadowColor: '#000000',
    shadowOpacity: 0.2,
    shadowRadius: uiSize(12),
    shadowOffset: { width: 0, height: uiSize(8) },
  },
});
