/*
 * Opens a letter's media anew whenever the hub, the letter's reference or the attempt changes.
 * Each run of the effect owns an AbortController and a `close`, so leaving or retrying cancels a
 * load under way or closes what it has opened.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { type OpenMedia, openLetterMedia } from '@/chat/letters/letter-media';
import { failureText } from '@/core/i18n/failure-text';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { useHub } from '@/screens/shell/messenger-context';

const LOADING = { items: undefined, error: '' };

/** The media of a letter as files, for as long as it is on screen. `error` is in Russian. */
export function useLetterMedia(letter: SocialLetter) {
  const hub = useHub(hub => hub);
  // The effect depends on the reference alone, so a new object for the same letter reloads
  // nothing, yet a retry reads the newest object from here.
  const latest = useRef(letter);
  useLayoutEffect(() => {
    latest.current = letter;
  });
  const ref = socialLetterRef(letter);
  const [attempt, setAttempt] = useState(0);
  const [state, setState] = useState<{ items: OpenMedia['items'] | undefined; error: string }>(LOADING);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another letter or attempt loads anew
  useEffect(() => {
    if (!hub) return;
    const loading = new AbortController();
    let close = () => {};
    setState(LOADING);
    openLetterMedia(hub, latest.current, loading.signal).then(
      media => {
        // The cleanup has already run with the empty `close`, so media that arrives this late has
        // to be closed here.
        if (loading.signal.aborted) return media.close();
        close = media.close;
        setState({ items: media.items, error: '' });
      },
      failure => loading.signal.aborted || setState({ items: undefined, error: failureText(failure) }),
    );
    return () => {
      loading.abort();
      close();
    };
  }, [hub, ref, attempt]);
  return { ...state, isLoading: !state.items && !state.error, retry: () => setAttempt(attempt + 1) };
}
