import ImageLoader from 'react-native-web/dist/modules/ImageLoader';

/** Where the browser finds the pictures that come with the app. */
const PACKAGED = '/assets/';

/** The app's own pictures that were missed without a network come once there is one: a browser doesn't ask for them again. */
export function fetchMissedPictures(): void {
  const { load } = ImageLoader;
  ImageLoader.load = (address, onLoad, onError) =>
    load(address, onLoad, event => {
      onError?.(event);
      // Whoever wants it no longer has taken its listeners away.
      fetchOnceOnline(event.target, address, ({ onload }) => onload !== null);
    });
  window.addEventListener('online', renewBackgrounds);
}

/** For an element that has just missed its picture. `isWanted` is asked when there is a network. */
export function fetchOnceOnline(
  picture: HTMLImageElement,
  address: string,
  isWanted: (picture: HTMLImageElement) => boolean,
): void {
  if (!address.startsWith(PACKAGED)) return;
  const ask = () => {
    if (isWanted(picture)) picture.src = address;
  };
  window.addEventListener('online', ask, { once: true });
}

let renewals = 0;

/** Nobody is told whether the picture of a style has come. Under another address the browser asks for it, if it has none. */
function renewBackgrounds(): void {
  renewals++;
  for (const { style } of document.querySelectorAll<HTMLElement>(`[style*="${PACKAGED}"]`)) {
    style.backgroundImage = style.backgroundImage.replace(/(?:#\d+)?"\)$/, `#${renewals}")`);
  }
}
