import type { ComponentProps } from 'react';
import { EnvelopeAudio } from '@/screens/media/playback/envelope-audio';
import { useEnvelopeContentTheme } from '../look/content-paper';

/** A recording on the paper of its letter, unless it has the `tones` of another ground. */
export function LetterSound(props: ComponentProps<typeof EnvelopeAudio>) {
  const paper = useEnvelopeContentTheme();
  return <EnvelopeAudio {...props} tones={props.tones ?? paper} />;
}
