import { PlainHome } from './plain-home';
import type { Screens } from './screen-properties';

export const screens: Screens = { HomeScreen: PlainHome };
