import type { Screens } from '@/screens/shell/screen-properties';
import { PlainHome } from './plain-home';

export const screens: Screens = { HomeScreen: PlainHome };
