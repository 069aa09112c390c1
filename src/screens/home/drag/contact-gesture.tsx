import { type ReactNode, useContext, useLayoutEffect, useRef, useSyncExternalStore } from 'react';
import { type DimensionValue, type GestureResponderEvent, StyleSheet, View } from 'react-native';
import { SwipeContactRow } from '@/screens/people/rows/swipe-contact-row';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { CancelBackgroundHold } from '@/ui/kit/people/background-hold';
import { contactPictures } from '@/ui/kit/people/contact-pictures';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { ContactDragContext } from './contact-drag';

type ContactGestureProps = {
  /** The contact's public key. */
  id: string;
  name: string;
  /** Things are dragged over those of their own group. */
  group: string;
  /** A card rather than a row. */
  favorite: boolean;
  allowHold: boolean;
  backgroundColor: string;
  width?: DimensionValue | undefined;
  /** Nothing is swiped, and a touch does nothing else. */
  editing: boolean;
  disabled: boolean;
  /** The buttons behind the contact are shown. */
  open: boolean;
  soundEnabled: boolean;
  onToggleSound: () => void;
  onFavorite: () => void;
  onReveal: (open: boolean) => void;
  onDelete: () => void;
  onHold: () => void;
  onDrop: (target: string) => Promise<void>;
  children: ReactNode;
};

/** Makes a contact something to swipe, to hold and to drag. */
export function ContactGesture(props: ContactGestureProps) {
  const { id, group, favorite, allowHold, width, editing, disabled, open, children } = props;
  const drag = useContext(ContactDragContext);
  const node = useRef<View>(null);
  const isDisabled = useSteadyHandler(() => disabled || !allowHold);
  const hold = useSteadyHandler(() => {
    props.onReveal(false);
    props.onHold();
  });
  const drop = useSteadyHandler(props.onDrop);
  // A picture that is held shows its own menu, where there is one.
  const leaveToPicture = useSteadyHandler(() => {
    if (contactPictures()) drag?.cancel();
  });
  useLayoutEffect(() => {
    if (!drag || !node.current) return;
    return drag.join({ id, group, node: node.current, isDisabled, onHold: hold, onDrop: drop });
  }, [drag, id, group, isDisabled, hold, drop]);
  const isLifted = useDrag(() => drag?.lifted()?.id === id);
  const isTarget = useDrag(() => drag?.target() === id);

  const press = ({ nativeEvent: { pageX: x, pageY: y, touches } }: GestureResponderEvent) => {
    if (touches.length === 1) drag?.press(id, { x, y }, false);
  };
  // In a browser the second button of a mouse and the keyboard's menu key do what a long press does.
  const contextMenu = {
    onContextMenu(event: { preventDefault(): void }) {
      event.preventDefault();
      if (!isDisabled()) hold();
    },
  };
  const radius = uiSize(favorite ? 18 : 16);
  return (
    <View
      ref={node}
      collapsable={false}
      {...contextMenu}
      // The contact's own buttons keep a touch that is no hold.
      onStartShouldSetResponderCapture={event => {
        if (!open) press(event);
        return false;
      }}
      onStartShouldSetResponder={() => editing && !disabled}
      style={[styles.contact, { width, borderRadius: radius }, isLifted && styles.lifted]}
    >
      <SwipeContactRow
        name={props.name}
        railWidth={uiSize(96)}
        favorite={favorite}
        open={open}
        disabled={disabled || editing}
        allowDelete={!editing}
        backgroundColor={props.backgroundColor}
        soundEnabled={props.soundEnabled}
        onToggleSound={props.onToggleSound}
        onFavorite={editing ? undefined : props.onFavorite}
        onReveal={props.onReveal}
        onDelete={props.onDelete}
      >
        <CancelBackgroundHold.Provider value={leaveToPicture}>{children}</CancelBackgroundHold.Provider>
      </SwipeContactRow>
      {isTarget && <View style={[styles.target, { borderRadius: radius }]} />}
    </View>
  );
}

/** Draws again only when what `select` reads of the drag has changed. */
function useDrag<Part>(select: () => Part): Part {
  const drag = useContext(ContactDragContext);
  return useSyncExternalStore(drag?.watch ?? watchNothing, select);
}

const watchNothing = () => () => {};

const styles = StyleSheet.create({
  // What is marked with a mouse can't be dragged.
  contact: { userSelect: 'none' } as object,
  lifted: { opacity: 0 },
  target: {
    ...StyleSheet.absoluteFill,
    pointerEvents: 'none',
    borderWidth: uiSize(2),
    borderColor: '#229bff',
  },
});
