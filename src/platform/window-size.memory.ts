import type { WindowSize } from './window-size';

const SIZE: WindowSize = { width: 412, height: 915 };

export const windowSize = (): WindowSize => SIZE;

export const uprightWidth = () => SIZE.width;

export const watchWindowSize = () => () => {};
