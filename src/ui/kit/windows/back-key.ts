import type { ModalProps } from 'react-native';

type GoBack = ModalProps['onRequestClose'];

/**
 * Lets the back key reach the window in front alone. `order` counts the windows as they open, and is undefined while
 * this one is closed. Gives back what the system's own window is to be told: on Android that one hears the key.
 */
export function useBackKey(_order: number | undefined, goBack: GoBack): GoBack {
  return goBack;
}
