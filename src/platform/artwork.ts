import type { ImageRequireSource } from 'react-native';

const files = require.context<ImageRequireSource>('../../assets', true, /\.png$/);

/** A picture of the app by its place in `assets`: `artwork('together/point')`. */
export const artwork = (name: string): ImageRequireSource => files(`./${name}.png`);
