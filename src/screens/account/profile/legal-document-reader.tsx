/*
 * Shows one legal document in a sliding modal, with its title and edition above the paragraphs and
 * a closing button in a fixed footer. The parent owns the open state: the modal is visible exactly
 * while `document` is set, and both the system's close request and the button only call `onClose`.
 * The text itself comes from a ref that outlives the prop.
 */
import { useRef } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { WholeWindow } from '@/ui/kit/windows/whole-window';
import { colors } from '@/ui/theme/themed-styles';
import type { LegalDocument, LegalDocuments } from './legal-documents';

type LegalDocumentReaderProps = {
  /** Closed without one. */
  document: LegalDocument | undefined;
  /**
   * While undefined, the line under the title stays empty.
   */
  version: LegalDocuments['version'] | undefined;
  /**
   * Changes only the wording of the footer button; what closing does is the same.
   */
  registration: boolean;
  onClose: () => void;
};

export function LegalDocumentReader({ document, version, registration, onClose }: LegalDocumentReaderProps) {
  // What was read stays on the page while it slides away.
  const last = useRef(document);
  // Written during rendering, so the same pass already shows the new document. An undefined
  // `document` doesn't overwrite the earlier one.
  if (document) last.current = document;
  // The empty fallback serves until a first document is opened, while the modal is still hidden.
  const { title, paragraphs } = last.current ?? { title: '', paragraphs: [] };
  return (
    <SequencedModal visible={!!document} animationType="slide" onRequestClose={onClose}>
      <WholeWindow>
        <ScrollView style={g.flex} contentContainerStyle={styles.text}>
          <SectionText accessibilityRole="header" style={g.title}>
            {title}
          </SectionText>
          <SectionText style={g.small}>{version === undefined ? '' : t('Редакция {0}', [version])}</SectionText>
          {paragraphs.map((paragraph, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the paragraphs of a document never change
            <SectionText key={index} selectable style={g.body}>
              {paragraph}
            </SectionText>
          ))}
        </ScrollView>
        <View style={[styles.foot, { borderTopColor: colors.line }]}>
          <Button compact secondary icon="back" onPress={onClose}>
            {t(registration ? 'Вернуться к регистрации' : 'Закрыть')}
          </Button>
        </View>
      </WholeWindow>
    </SequencedModal>
  );
}

const styles = StyleSheet.create({
  text: {
    width: '100%',
    maxWidth: uiSize(760),
    alignSelf: 'center',
    padding: uiSize(20),
    gap: uiSize(14),
  },
  foot: { borderTopWidth: StyleSheet.hairlineWidth, paddingHorizontal: uiSize(20), paddingVertical: uiSize(12) },
});
