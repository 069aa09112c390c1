import { useEffect, useSyncExternalStore } from 'react';
import { t } from '@/core/i18n/language';
import {
  hintsEnabled,
  loadTutorialPreference,
  replayingHints,
  setHintsEnabled,
  tutorialSnapshot,
  watchTutorial,
} from '@/model/tutorial/tutorial-store';
import { SETTING_NOT_SAVED, SwitchCard } from '@/ui/kit/controls/switch-card';

/** The switch of the hints, for the settings; with `replay` it offers to see them again. */
export function HintPreference({ replay = false }: { replay?: boolean }) {
  useSyncExternalStore(watchTutorial, tutorialSnapshot);
  useEffect(() => {
    // Unread, the switch shows "off"; its use reads again.
    loadTutorialPreference().catch(() => {});
  }, []);
  return (
    <SwitchCard
      title={t(replay ? 'Пару раз показать подсказки' : 'Подсказки')}
      note={t('Короткие подсказки по управлению приложением')}
      isOn={replay ? replayingHints() : hintsEnabled()}
      save={async on => {
        await setHintsEnabled(on).catch(() => {
          throw new Error(SETTING_NOT_SAVED);
        });
      }}
    />
  );
}
