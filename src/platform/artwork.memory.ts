import { existsSync } from 'node:fs';
import type { ImageURISource } from 'react-native';

export function artwork(name: string): ImageURISource {
  if (!existsSync(`assets/${name}.png`)) throw new Error(`There is no assets/${name}.png`);
  return { uri: name };
}
