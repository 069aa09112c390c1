/*
 * Stacks the cards of the security settings and ends with one that leads to the blocked contacts.
 * The page itself remembers just whether that list is open: the button sets it, and the list gives
 * it back through `onClose`.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { EntryProtectionPreference } from '@/screens/shell/entry-protection-card';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { BlockedContacts } from './blocked-contacts';
import { CacheCard } from './cache-card';
import { LocalContentMigrationStatus } from './content-migration-card';

/** What is kept here, who may open it, and who may write. */
export function SecurityData() {
  // `BlockedContacts` is mounted while this is true and taken away on closing, so whatever state
  // it holds starts anew at the next opening.
  const [showsBlocked, setShowsBlocked] = useState(false);
  return (
    <>
      <LocalContentMigrationStatus />
      <CacheCard />
      <EntryProtectionPreference />
      <View style={g.card}>
        <SectionText accessibilityRole="header" style={g.heading}>
          {t('Чёрный список')}
        </SectionText>
        <SectionText style={g.small}>{t('Заблокированные контакты и разрешение общения.')}</SectionText>
        <Button compact secondary onPress={() => setShowsBlocked(true)}>
          {t('Чёрный список')}
        </Button>
      </View>
      {showsBlocked && <BlockedContacts onClose={() => setShowsBlocked(false)} />}
    </>
  );
}
