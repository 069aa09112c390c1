import { View } from 'react-native';
import type { OpenMedium } from '@/chat/letters/letter-media';
import { TogetherImage } from './letter-picture';
import { LetterSound } from './letter-sound';
import { EnvelopeMediaPlayer } from './media-player';
import { PaperNote } from './paper-note';
import { SaveMedium } from './saving';

type TogetherLetterMediaProps = {
  item: OpenMedium;
  /** The one with whom the letter is opened, while the two talk. */
  caller?: string | undefined;
  /** The full view of their call covers the letter. */
  suspended: boolean;
};

/** A medium of a letter that two people open together. */
export function TogetherLetterMedia({ item, caller, suspended }: TogetherLetterMediaProps) {
  switch (item.kind) {
    case 'image':
      return <TogetherImage item={item} suspended={suspended} />;
    case 'video':
      return <EnvelopeMediaPlayer item={item} caller={caller} suspended={suspended} />;
    case 'audio':
      return (
        <View>
          {caller || suspended ? (
            <EnvelopeMediaPlayer item={item} caller={caller} suspended={suspended} />
          ) : (
            <LetterSound {...item} />
          )}
          <SaveMedium item={item} disabled={suspended} />
        </View>
      );
    case 'file':
      return (
        <View>
          <PaperNote>{item.name}</PaperNote>
          <SaveMedium item={item} disabled={suspended} />
        </View>
      );
  }
}
