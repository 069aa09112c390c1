/*
 * Draws the event's people as a wrapping row of faces with their names beneath, and calls the user
 * "Вы".
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Avatar } from '@/ui/kit/people/avatar';
import { RolesLabel } from '../look/cards';
import { useRolesLook } from '../look/roles-look';
import type { Experiment } from '../use-experiment';

/** Who will see an event. */
export function PeopleStrip({ event: { people, own } }: { event: Experiment }) {
  const { px } = useRolesLook();
  // Each person is capped in width, so a long name takes up to two lines instead of pushing the
  // others away. The user is recognised by key, as two people may share a name.
  return (
    <View style={[styles.strip, { gap: px(9) }]}>
      {people.map(({ publicKey, name, photo }) => (
        <View key={publicKey} style={[styles.person, { maxWidth: px(130) }]}>
          <Avatar name={name} photo={photo} size={px(34)} />
          <RolesLabel small lines={2} style={styles.name}>
            {publicKey === own ? t('Вы') : name}
          </RolesLabel>
        </View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  strip: { flexDirection: 'row', flexWrap: 'wrap' },
  person: { alignItems: 'center' },
  // A long word would lie over the neighbour's name.
  name: { maxWidth: '100%', textAlign: 'center' },
});
