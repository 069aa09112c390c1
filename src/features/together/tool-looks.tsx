/*
 * Shows a card with the looks of the photo point tool, and below it one card each for `surprise`
 * and `challenge`. The first saves its choice through `photoPointPreference`; the others leave
 * that to `ActivityThemeChoices`.
 */
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { artwork } from '@/platform/artwork';
import { ServiceThemeChoices } from '@/ui/kit/controls/service-theme-choices';
import { g } from '@/ui/kit/pages/page-styles';
import { ActivityThemeChoices } from './frame/theme-choices';
import { photoPointPreference, photoPointStyles, usePhotoPointAppearance } from './photo-point/look/appearance';
import { photoPointLooks } from './photo-point/looks/look-list';

/** For the settings: how all that people do together looks. */
export function ToolLooks() {
  const { choice } = usePhotoPointAppearance();
  // A style's id leads to its name in `photoPointLooks` and to its picture,
  // `photo-point-reference/<id>-sample`, so a new style needs both. `auto` stands before them and
  // has no picture.
  return (
    <>
      <View style={g.card}>
        <ServiceThemeChoices
          label={t('Оформление «Покажи где»')}
          sectionHeading
          testPrefix="photo-point-theme"
          options={[
            { id: 'auto', name: t('Как в приложении') },
            ...photoPointStyles.map(id => ({
              id,
              name: t(photoPointLooks[id].name),
              artwork: artwork(`photo-point-reference/${id}-sample`),
            })),
          ]}
          selected={choice}
          onSelect={photoPointPreference.save}
        />
      </View>
      {(['surprise', 'challenge'] as const).map(service => (
        <View key={service} style={g.card}>
          <ActivityThemeChoices service={service} />
        </View>
      ))}
    </>
  );
}
