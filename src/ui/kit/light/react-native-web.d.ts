/** What of the package our own elements of a browser use. */
declare module 'react-native-web' {
  import type { ReactElement } from 'react';

  /** An element with the props and styles of a view. */
  export function unstable_createElement(name: string, props: object): ReactElement;
}

declare module 'react-native-web/dist/modules/useResponderEvents/ResponderSystem' {
  import type { GestureResponderHandlers } from 'react-native';

  /** From then on an element takes part in touches as a view does. */
  export function addNode(id: string, element: Element, handlers: GestureResponderHandlers): void;
  export function removeNode(id: string): void;
}

declare module 'react-native-web/dist/modules/usePressEvents/PressResponder' {
  import type { KeyboardEvent, MouseEvent } from 'react';
  import type { GestureResponderHandlers, PressableProps } from 'react-native';

  /** It is read at each event. */
  export type PressConfig = Pick<PressableProps, 'disabled' | 'delayLongPress' | 'onPress' | 'onLongPress'> & {
    onPressStart?: PressableProps['onPressIn'];
    onPressEnd?: PressableProps['onPressOut'];
  };

  /** What a `Pressable` makes of the events of its element. */
  export default class PressResponder {
    constructor(config: PressConfig);
    getEventHandlers(): GestureResponderHandlers & {
      onClick: (event: MouseEvent) => void;
      onContextMenu: (event: MouseEvent) => void;
      onKeyDown: (event: KeyboardEvent) => void;
    };
    reset(): void;
  }
}

declare module 'react-native-web/dist/modules/ImageLoader' {
  type Load = (address: string, onLoad: () => void, onError?: (event: { target: HTMLImageElement }) => void) => number;

  /** Every `Image` gets its picture through it. */
  const ImageLoader: { load: Load };
  export default ImageLoader;
}
