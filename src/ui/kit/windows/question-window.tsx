/*
 * Puts a heading, a name, an optional detail and the last failure above the caller's answers, with
 * a cancel button at the end, in a scrolling card. It passes no `visible` on, so the caller opens
 * it by rendering it and closes it by removing it. Every way of closing goes through one function
 * that does nothing while an answer is carried out.
 */
import { type ReactNode, useRef } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Button } from '../controls/button';
import type { Notice } from '../hooks/use-task';
import { ServiceScrollView } from '../keyboard/service-scroll-view';
import { FailureNotice } from '../notices/failure-notice';
import { g } from '../pages/page-styles';
import { SectionText } from '../text/section-text';
import { uiSize } from '../text/ui-scale';
import { CardWindow } from './card-window';

type QuestionWindowProps = {
  /** Translated, as `detail`. */
  title: string;
  /** Whom it is about. */
  name: string;
  detail?: string;
  /** Why the last answer didn't work, still to be translated. */
  notice: Notice | undefined;
  /**
   * Holds back only the closing and the cancel button. The answers in `children` are drawn as they
   * come, so the caller disables those.
   */
  isBusy: boolean;
  closesOutside?: boolean;
  onClose: () => void;
  /** The buttons above “Cancel”. */
  children: ReactNode;
};

/** Asks something about a contact. While an answer is carried out it can't be left. */
export function QuestionWindow(props: QuestionWindowProps) {
  const { title, name, detail, notice, isBusy, closesOutside = false, onClose, children } = props;
  const cancel = useRef<View>(null);
  // The disabled button isn't enough: the back key and a press beside the card come here too.
  const close = () => {
    if (!isBusy) onClose();
  };
  return (
    <CardWindow onClose={close} closesOutside={closesOutside} focus={cancel}>
      <ServiceScrollView
        keyboardShouldPersistTaps="handled"
        style={styles.scroll}
        contentContainerStyle={styles.content}
      >
        <SectionText accessibilityRole="header" style={g.heading}>
          {title}
        </SectionText>
        <SectionText style={g.label}>{name}</SectionText>
        {detail && <SectionText style={g.body}>{detail}</SectionText>}
        <FailureNotice notice={notice} />
        {children}
        <View ref={cancel}>
          <Button secondary disabled={isBusy} onPress={close}>
            {t('Отмена')}
          </Button>
        </View>
      </ServiceScrollView>
    </CardWindow>
  );
}

/**
 * Without growing, the card is only as high as its content; a long question scrolls once the card
 * reaches its greatest height.
 */
const styles = StyleSheet.create({
  scroll: { flexGrow: 0 },
  content: { gap: uiSize(12), padding: uiSize(20) },
});
