import { themePreference } from '@/ui/theme/theme-preference';
import { hasDarkHeader } from '@/ui/theme/themes';

const dark = {
  paper: '#25394ff7',
  ink: '#f3f3fa',
  muted: '#c3ccdc',
  line: '#655779',
  accent: '#c2b3e0',
  ring: '#c2b3e091',
};

const light: typeof dark = {
  paper: '#fffffff7',
  ink: '#26374b',
  muted: '#68798a',
  line: '#e9e2f4',
  accent: '#8b73b4',
  ring: '#9580c48a',
};

/** Hints have colours of their own, so that they stand out in each theme. */
export function hintPalette() {
  return hasDarkHeader(themePreference()) ? dark : light;
}
