/*
 * Shows who will get a new event, under a heading. By default the strip of people is there at
 * once; when folded, a row with the room's name and the number of people stands in for it, and a
 * press on the row opens or closes the strip.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { language, t } from '@/core/i18n/language';
import { RolesLabel } from '../look/cards';
import { RolesGlyph } from '../look/glyph';
import { PeoplePicture } from '../look/people-picture';
import { useRolesLook } from '../look/roles-look';
import { RolesRow } from '../look/row';
import { memberCount } from '../member-count.words';
import type { Experiment } from '../use-experiment';
import { PeopleStrip } from './people-strip';

/** Who will get a new event: all at once, or unfolded by a press. */
export function Roster({ event, isFolded = false }: { event: Experiment; isFolded?: boolean }) {
  const { audience, px } = useRolesLook();
  // Matters only for the folded kind, which starts closed. The row stays when the strip opens, so
  // the same press can close it.
  const [isOpen, setOpen] = useState(false);
  return (
    <View style={{ gap: px(8) }}>
      <RolesLabel bold>{t('Участники')}</RolesLabel>
      {isFolded && (
        <RolesRow
          id="roles-edit-roster"
          title={event.room || t('Участники')}
          detail={memberCount(language(), event.people.length)}
          leading={<PeoplePicture kind={audience.groups.pictures[0]} size={[44, 44]} />}
          trailing={<RolesGlyph kind="next" />}
          onPress={() => setOpen(!isOpen)}
        />
      )}
      {(isOpen || !isFolded) && <PeopleStrip event={event} />}
    </View>
  );
}
