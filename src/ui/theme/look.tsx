import {
  createContext,
  type NamedExoticComponent,
  type ReactNode,
  memo as skipUnchanged,
  useContext,
  useMemo,
  useSyncExternalStore,
} from 'react';
import { shownTexts, watchLanguage } from '@/core/i18n/language';
import { themePreference, watchThemePreference } from './theme-preference';

/** Another object whenever everything is to be drawn anew. */
const Look = createContext({});

/**
 * Stands above all screens, and draws them anew when the theme or the language changes. So whatever reads colours, themed
 * styles or texts while it is drawn is right. Everything stays mounted: what people have begun isn't lost.
 */
export function LookProvider({ children: draw }: { children: () => ReactNode }) {
  const theme = useSyncExternalStore(watchThemePreference, themePreference);
  const texts = useSyncExternalStore(watchLanguage, shownTexts);
  const look = useMemo(() => ({ theme, texts }), [theme, texts]);
  return <Look.Provider value={look}>{draw()}</Look.Provider>;
}

/** For what is kept as it was drawn, and has to be drawn anew with all else: another object each time. */
export function useLook(): object {
  return useContext(Look);
}

/** React's `memo`, for components that are also drawn again in another theme or language. */
export function memo<Props extends object>(
  component: (props: Props) => ReactNode,
  isSame?: (before: Readonly<Props>, now: Readonly<Props>) => boolean,
): NamedExoticComponent<Props> {
  const drawn = skipUnchanged((props: Props) => {
    useContext(Look);
    return component(props);
  }, isSame);
  return Object.assign(drawn, { displayName: component.name });
}
