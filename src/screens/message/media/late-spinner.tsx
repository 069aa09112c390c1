import { useEffect, useState } from 'react';
import { ActivityIndicator } from 'react-native';

const LATE_MS = 300;

/** Most files are there at once: a wheel that flashes up would only disturb. */
export function LateSpinner() {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), LATE_MS);
    return () => clearTimeout(timer);
  }, []);
  return isLate ? <ActivityIndicator color="#ffffff" /> : null;
}
