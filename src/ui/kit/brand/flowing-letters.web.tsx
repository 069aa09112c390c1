/*
 * Shows the letters with a gradient at rest first, and swaps them for `MaskedLetters` once
 * `STILL_MS` have passed. Both get the same props, and so the same size.
 */
import { useEffect, useId, useState } from 'react';
import { Path, Svg } from '../icons/svg';
import type { FlowingLettersProps } from './flowing-letters';
import { MaskedLetters } from './masked-letters.web';
import { rivuBrandGradient, rivuBrandGradientLine } from './wordmark-artwork';

/** A browser takes as long over letters that can move as over the buttons of a page: that page is there first. */
const STILL_MS = 500;

export function FlowingLetters(letters: FlowingLettersProps) {
  const [canMove, setCanMove] = useState(false);
  useEffect(() => {
    // Each mounted wordmark waits for itself; one that goes earlier takes its timer along.
    const timer = setTimeout(() => setCanMove(true), STILL_MS);
    return () => clearTimeout(timer);
  }, []);
  return canMove ? <MaskedLetters {...letters} /> : <StillLetters {...letters} />;
}

function StillLetters({ box, outline, width, height }: FlowingLettersProps) {
  // Ids count for the whole page in a browser: with a fixed one, several wordmarks would take
  // their colours from the first, whose line may fit another word.
  const gradient = useId();
  return (
    <Svg width={width} height={height} viewBox={box.join(' ')} style={{ overflow: 'visible' }}>
      <linearGradient id={gradient} gradientUnits="userSpaceOnUse" {...rivuBrandGradientLine(box)}>
        {rivuBrandGradient.map(([offset, colour]) => (
          <stop key={offset} offset={offset} stopColor={colour} />
        ))}
      </linearGradient>
      <Path d={outline} fill={`url(#${gradient})`} fillRule="evenodd" />
    </Svg>
  );
}
