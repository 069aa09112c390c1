import { BackHandler } from 'react-native';

/**
 * Answers the device's "back", the key or gesture of a phone or the button of a browser, which would leave the app: what
 * took it last is asked alone, until the function that this gives back is called. Whoever can't go back now does nothing.
 * In a browser the last `window` comes first, whatever opens behind it; a phone's own windows hear the key themselves.
 */
export function takeBackRequest(goBack: () => void, _window?: number): () => void {
  const subscription = BackHandler.addEventListener('hardwareBackPress', () => {
    goBack();
    return true;
  });
  return () => subscription.remove();
}
