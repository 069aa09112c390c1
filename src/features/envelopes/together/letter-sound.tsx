import type { ComponentProps } from 'react';
import { EnvelopeAudio } from '@/screens/media/playback/envelope-audio';
import { useEnvelopeContentTheme } from '../look/content-paper';

/** A recording on the paper of its letter. */
export function LetterSound(props: Omit<ComponentProps<typeof EnvelopeAudio>, 'tones'>) {
  return <EnvelopeAudio {...props} tones={useEnvelopeContentTheme()} />;
}
