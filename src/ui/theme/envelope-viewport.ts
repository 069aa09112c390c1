import { createContext, type RefObject } from 'react';
import type { ScrollView, View } from 'react-native';

export type EnvelopeViewportValue = {
  /** What the envelopes scroll in. */
  ref: RefObject<ScrollView | View | null>;
  enabled: boolean;
  /** Covers of the chat that the container itself stands under: 1 in a window of its own, 0 on a screen. */
  covers: number;
};

/**
 * How an envelope knows whether it is seen: only while `enabled`, with the app in front, at most `covers` covers of the
 * chat, and half of its area inside the rectangle of `ref`. Outside of every provider none is.
 */
export const EnvelopeViewport = createContext<EnvelopeViewportValue | undefined>(undefined);
