/*
 * Lays out the invitation art in a wrapping row of equal boxes. Each kind is drawn twice, first
 * with android false and then with true, so ten kinds give twenty boxes.
 */
import { View } from 'react-native';
import { InvitationArt } from '@/screens/account/connect/invitation-art';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import type { GalleryEntry } from '../entries';

/**
 * The const assertion keeps the literal names, so kind stays a union of these words instead of
 * widening to string.
 */
const kinds = [
  'invite',
  'code',
  'installation',
  'browser',
  'menu',
  'add',
  'launch',
  'confirm',
  'account',
  'accept',
] as const;

export const entry: GalleryEntry = {
  title: 'Invitation art',
  draw: () => (
    <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(10) }}>
      {kinds.flatMap(kind =>
        [false, true].map(android => (
          <View key={`${kind} ${android}`} style={{ width: uiSize(156), height: uiSize(104) }}>
            <InvitationArt kind={kind} android={android} color={kind === 'code' ? colors.purple : colors.blue} />
          </View>
        )),
      )}
    </View>
  ),
};
