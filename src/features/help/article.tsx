/*
 * Shows one help topic in a modal, with the pictures of its steps above either the legal
 * agreements or the topic's paragraphs. The topic is both the content and the switch: a value
 * opens the modal, undefined closes it. The component doesn't close itself. The back button and
 * the modal's own request both call onClose, and the owner then has to take the topic away.
 */
import { useRef } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { LegalAgreements } from '@/screens/account/profile/legal-agreements';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { WholeWindow } from '@/ui/kit/windows/whole-window';
import { colors } from '@/ui/theme/themed-styles';
import { HelpActionIllustrations } from './drawings/action-illustrations';
import { Paragraphs } from './paragraphs';
import type { HelpTopic } from './topic-list';

type HelpArticleProps = {
  /** Closed without one. */
  topic: HelpTopic | undefined;
  onClose: () => void;
};

/** A topic over the whole window: what to do, step by step, and all that is to be said about it. */
export function HelpArticle({ topic, onClose }: HelpArticleProps) {
  // What was read stays on the page while it fades.
  const last = useRef(topic);
  // Written while rendering, so a new topic shows in the same pass. The topics A, undefined, B
  // give A, A, B as content, while the modal is visible, hidden, visible.
  if (topic) last.current = topic;
  // Undefined only until the first topic comes. Its id is the key of the scroll view, so another
  // topic starts at the top and not where the last one was left.
  const shown = last.current;
  return (
    <SequencedModal visible={!!topic} animationType="fade" onRequestClose={onClose}>
      {shown && (
        <WholeWindow>
          <View style={styles.head}>
            <IconButton icon="back" size={23} color={colors.blue} label={t('Назад')} onPress={onClose} />
            <SectionText accessibilityRole="header" style={[g.heading, g.flex]}>
              {t(shown.title)}
            </SectionText>
          </View>
          <ScrollView key={shown.id} style={g.flex} contentContainerStyle={styles.text}>
            <HelpActionIllustrations topicId={shown.id} />
            {shown.id === 'legal' ? <LegalAgreements /> : <Paragraphs texts={shown.paragraphs} />}
          </ScrollView>
        </WholeWindow>
      )}
    </SequencedModal>
  );
}

const styles = StyleSheet.create({
  head: { flexDirection: 'row', alignItems: 'center', gap: uiSize(4), padding: uiSize(8), paddingRight: uiSize(20) },
  text: {
    width: '100%',
    maxWidth: uiSize(540),
    alignSelf: 'center',
    padding: uiSize(20),
    paddingTop: uiSize(8),
    gap: uiSize(16),
  },
});
