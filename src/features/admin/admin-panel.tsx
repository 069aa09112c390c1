/*
 * Shows the administration area in a modal and switches between loading, the list of sections and
 * one open section. Access comes from a hook, and its client and models are handed down to
 * whatever is shown. A shared ref holds the current back action: the panel fills it while the list
 * is up, an open section receives it to do the same, and the modal calls it on a close request.
 */
import { useRef, useState } from 'react';
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useInsets } from '@/platform/window-frame';
import { Button } from '@/ui/kit/controls/button';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { Page } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { colors } from '@/ui/theme/themed-styles';
import { useAdminBack } from './form/back-action';
import type { BackSlot } from './section-props';
import { type AdminSection, sections } from './sections';
import { SectionList } from './shell/section-list';
import { useAdminAccess } from './shell/use-admin-access';

/** Where administrators look after the server, over the whole window. `onBack` follows once it has gone. */
export function AdminPanel({ onBack }: { onBack: () => void }) {
  // Closing only hides the modal. `onBack` waits for `onDismiss`, so the parent does not take the
  // panel away while it is still sliding out.
  const [isOpen, setOpen] = useState(true);
  // A ref lets the back action change without drawing the modal again; until one is set, a close
  // request does nothing.
  const backRef: BackSlot = useRef<() => void>(undefined);
  return (
    <SequencedModal
      visible={isOpen}
      animationType="slide"
      onRequestClose={() => backRef.current?.()}
      onDismiss={onBack}
    >
      <Panel backRef={backRef} onClose={() => setOpen(false)} />
    </SequencedModal>
  );
}

function Panel({ backRef, onClose }: { backRef: BackSlot; onClose: () => void }) {
  const insets = useInsets();
  const { access, error, setError, retry } = useAdminAccess();
  const [open, setOpen] = useState<AdminSection>();
  // Counts as open only while there is access, so a chosen section is never drawn without a
  // client.
  const section = access && open;
  // Switched off while a section is open, because that section gets the same slot for its own way
  // back to the list.
  useAdminBack(backRef, onClose, { enabled: !section });

  return (
    <View
      aria-modal
      style={{ flex: 1, paddingTop: insets.top, paddingBottom: insets.bottom, backgroundColor: colors.background }}
    >
      <Page screen={`native-admin-${section?.kind ?? 'home'}`}>
        {!access && (
          <>
            <Button secondary onPress={onClose}>
              {t('Назад')}
            </Button>
            {error === '' ? (
              <SectionText style={g.body}>{t('Загружаем…')}</SectionText>
            ) : (
              <Button onPress={retry}>{t('Повторить')}</Button>
            )}
          </>
        )}
        {access && section && (
          <section.Section
            key={section.kind}
            client={access.client}
            minimal={access.models.current === 'eea'}
            onBack={() => setOpen(undefined)}
            backRef={backRef}
          />
        )}
        {access && !section && (
          <SectionList
            sections={sections}
            models={access.models}
            onOpen={setOpen}
            onClose={onClose}
            onError={setError}
          />
        )}
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t(error)}
        </TransientNotice>
      </Page>
    </View>
  );
}
