/*
 * Shows the entry protection as a switch that follows its store: `useSyncExternalStore` redraws it
 * when the store reports a change, from wherever that came, and `setEntryProtection` saves what
 * the user chose.
 */
import { useSyncExternalStore } from 'react';
import { entryProtectionEnabled, setEntryProtection, watchEntryProtection } from '@/android/entry-protection';
import { t } from '@/core/i18n/language';
import { SwitchCard } from '@/ui/kit/controls/switch-card';

/** The switch of the lock, for the settings. */
export function EntryProtectionPreference() {
  const isOn = useSyncExternalStore(watchEntryProtection, entryProtectionEnabled);
  return (
    <SwitchCard
      title={t('Защита входа')}
      note={t('Face ID, отпечаток или код устройства. По умолчанию выключено.')}
      isOn={isOn}
      save={setEntryProtection}
    />
  );
}
