import { t } from '@/core/i18n/language';
import { artwork } from '@/platform/artwork';
import { ServiceThemeChoices } from '@/ui/kit/controls/service-theme-choices';
import { type ActivityService, dressedActivity, useActivityAppearance } from './activity-styles';
import { activityLooks } from './looks/activity-looks';

type ActivityThemeChoicesProps = {
  service: ActivityService;
  /** Called when a choice is stored. */
  onSaved?: () => void;
};

/** The looks of one activity, of which one is chosen. */
export function ActivityThemeChoices({ service, onSaved }: ActivityThemeChoicesProps) {
  const { choice } = useActivityAppearance(service);
  const { heading, samples, styles, preference } = dressedActivity(service);
  return (
    <ServiceThemeChoices
      label={t(heading)}
      sectionHeading
      testPrefix={`${service}-theme`}
      options={[
        { id: 'auto', name: t('Как в приложении') },
        ...styles.map(id => ({ id, name: t(activityLooks[id].name), artwork: artwork(`${samples}/${id}-sample`) })),
      ]}
      selected={choice}
      onSelect={async id => {
        await preference.save(id);
        onSaved?.();
      }}
    />
  );
}
