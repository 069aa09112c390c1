import { useState } from 'react';
import type { NativeScrollEvent, NativeSyntheticEvent } from 'react-native';
import { type MessengerSource, useMessengerSource } from '@/screens/shell/messenger-context';
import { ALL_CALLS, type CallFilter } from './calls/call-filter';

type HomeView = {
  query: string;
  callFilter: CallFilter;
  /** How far the list of contacts is scrolled, and that of the calls. */
  offset: number;
  callOffset: number;
};

const views = new WeakMap<MessengerSource, HomeView>();

/** What the home screen showed last in this session: on a phone it is drawn anew after each chat. */
export function homeViewOf(session: MessengerSource): HomeView {
  const view = views.get(session) ?? { query: '', callFilter: ALL_CALLS, offset: 0, callOffset: 0 };
  views.set(session, view);
  return view;
}

/** Properties by which a list of the home screen opens where it was left. */
export function useListPlace(list: 'offset' | 'callOffset') {
  const session = useMessengerSource();
  const [place] = useState(() => {
    const view = homeViewOf(session);
    return {
      initialScrollOffset: view[list] || undefined,
      onScroll({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) {
        view[list] = nativeEvent.contentOffset.y;
      },
    };
  });
  return place;
}
