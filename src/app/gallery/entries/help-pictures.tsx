/*
 * Draws the illustrations of every help topic one below another. Topics are the keys of the action
 * catalogue, so one added there appears here too.
 */
import { View } from 'react-native';
import { HelpActionIllustrations } from '@/features/help/drawings/action-illustrations';
import { helpActionCatalogue } from '@/features/help/texts/action-steps';
import { uiSize } from '@/ui/kit/text/ui-scale';
import type { GalleryEntry } from '../entries';

export const entry: GalleryEntry = {
  title: 'Help pictures',
  draw: () => (
    <View style={{ gap: uiSize(24) }}>
      {Object.keys(helpActionCatalogue).map(topic => (
        <HelpActionIllustrations key={topic} topicId={topic} />
      ))}
    </View>
  ),
};
