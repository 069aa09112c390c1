import { useEffect, useState } from 'react';

const SHOWN_MS = 3000;

/** When the controls over a full-screen video are seen. They leave by themselves while it plays, unless something holds them. */
export function useVideoViewerControls(playing: boolean, hold: boolean) {
  const [visible, setVisible] = useState(true);
  const [showing, setShowing] = useState(0);
  useEffect(() => {
    if (!playing) setVisible(true);
  }, [playing]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each showing begins the time anew
  useEffect(() => {
    if (!visible || !playing || hold) return;
    const timer = setTimeout(() => setVisible(false), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [visible, playing, hold, showing]);
  return {
    visible,
    show() {
      setVisible(true);
      setShowing(count => count + 1);
    },
    toggle: () => setVisible(!visible),
  };
}
