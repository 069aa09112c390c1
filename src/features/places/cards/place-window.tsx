/*
 * Shows a map over the whole screen, with a header that closes it and a scrolling area for the
 * facts. It keeps no state of being open: `onClose` asks the owner to take the window away.
 * CopyCoordinates is one of the facts and runs the copying as a task, whose failure ends up in
 * PlaceFailure; the row of a shared location uses PlaceFailure as well.
 */
import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, View, type ViewProps } from 'react-native';
import { t } from '@/core/i18n/language';
import { clipboard } from '@/platform/clipboard';
import { MessageMediaActionContext } from '@/screens/media/playback/media-actions';
import { Button } from '@/ui/kit/controls/button';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { CloseButton } from '@/ui/kit/icons/icon-button';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { usePassingText } from '@/ui/kit/notices/use-passing-text';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { WholeWindow } from '@/ui/kit/windows/whole-window';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import type { MapPoint } from '../map/tile-math';

type PlaceWindowProps = {
  map: ReactNode;
  onClose: () => void;
  /** What is known of the place. */
  children: ReactNode;
};

/**
 * React passes events up the component tree, even out of a portal. Stopped at the window's outer
 * View, they have already reached the buttons inside but not the message around it.
 */
const stop = (event: { stopPropagation(): void }) => event.stopPropagation();
/** A browser tells the message that has opened the window of all presses in it. */
const OWN_PRESSES = { onClick: stop, onContextMenu: stop } as ViewProps;

/** A place on a map that fills the screen. */
export function PlaceWindow({ map, onClose, children }: PlaceWindowProps) {
  // The facts are also drawn inside the message, where they may find a value in
  // MessageMediaActionContext. Here it is set to null for them, so that nothing in the window acts
  // through the message's value.
  return (
    <SequencedModal animationType="fade" onRequestClose={onClose}>
      <View aria-modal {...OWN_PRESSES} style={styles.window}>
        <WholeWindow>
          <View style={styles.header}>
            <SectionText accessibilityRole="header" style={looks.title}>
              {t('Местоположение')}
            </SectionText>
            <CloseButton label={t('Закрыть')} onPress={onClose} />
          </View>
          <View style={styles.map}>{map}</View>
          <ScrollView style={styles.details} contentContainerStyle={styles.content}>
            <MessageMediaActionContext.Provider value={null}>{children}</MessageMediaActionContext.Provider>
          </ScrollView>
        </WholeWindow>
      </View>
    </SequencedModal>
  );
}

const COPIED_MS = 2500;

export function CopyCoordinates({ latitude, longitude }: MapPoint) {
  // While this text is there it replaces the button's label; once it is empty the label returns.
  const [copied, setCopied] = usePassingText(COPIED_MS);
  const [notice, say] = useNotice();
  const { run } = useTask();
  const copy = async () => {
    // Six decimals and a point, whatever the language: 55.7558 and 37.6173 become "55.755800,
    // 37.617300". The last decimal of the latitude is about 11 cm.
    const isCopied = await clipboard
      .setText([latitude, longitude].map(part => part.toFixed(6)).join(', '))
      .catch(() => false);
    // A rejected promise and an answer of false end in the same failure, thrown so that `run` can
    // report it through `say`.
    if (!isCopied) throw new Error('Не удалось скопировать координаты.');
    setCopied('Скопировано');
  };
  return (
    <View style={styles.copy}>
      <Button compact secondary label={t('Скопировать координаты')} onPress={() => void run(copy, say)}>
        {t(copied || 'Скопировать координаты')}
      </Button>
      <PlaceFailure notice={notice} />
    </View>
  );
}

/**
 * The id as key mounts a new notice for each new id, even if the text is the same as before. The
 * text is translated here, so callers hand over the Russian original.
 */
export function PlaceFailure({ notice }: { notice: ReturnType<typeof useNotice>[0] }) {
  if (!notice) return null;
  return (
    <TransientNotice key={notice.id} accessibilityRole="alert" style={{ color: colors.red }}>
      {t(notice.text)}
    </TransientNotice>
  );
}

const looks = themedStyles(() => ({
  title: { flex: 1, fontSize: uiSize(21), fontWeight: '700', color: colors.ink },
}));

/**
 * The map gets the height that the facts leave. `details` doesn't grow and scrolls beyond 30%, so
 * a long caption can't push the map away.
 */
const styles = StyleSheet.create({
  window: { flex: 1 },
  header: { flexDirection: 'row', alignItems: 'center', paddingLeft: uiSize(18), paddingVertical: uiSize(6) },
  map: { flex: 1 },
  details: { flexGrow: 0, maxHeight: '30%' },
  content: { padding: uiSize(16), gap: uiSize(8) },
  copy: { maxWidth: '48%' },
});
