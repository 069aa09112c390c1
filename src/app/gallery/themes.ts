import { type ComponentType, Fragment, type PropsWithChildren } from 'react';

/** What the gallery offers as themes: each wraps an entry in what gives it its colours. */
export const themes: Readonly<Record<string, ComponentType<PropsWithChildren>>> = {
  standard: Fragment,
};
