/*
 * Shows the window in which a clean copy is made, and hands the result over once. One editing is
 * created per mounted component; it opens the first input, and its state is read through a
 * subscription and passed down to the photo and the panel. Closing, for whatever reason, only
 * turns `isOpen` false. The result is reported after that, when the window is dismissed or two
 * frames have passed, whichever comes first.
 */
import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useScreenInsets, useWindowSize } from '@/platform/window-frame';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { focusInto } from '@/ui/kit/keyboard/focus';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { colors } from '@/ui/theme/themed-styles';
import { createCleanCopyEditing, isEditable } from './editing';
import { EditorButton } from './editor-button';
import { EditorPanel } from './editor-panel';
import { PhotoArea } from './photo-area';
import type { CleanCopyInput, CleanCopyResult } from './session';

type CleanCopyEditorProps = {
  /** Another one, also the same bytes in a new array, closes the editor. */
  input: CleanCopyInput;
  /** When it turns false, as `useCleanCopyAllowed` does, the editor closes and gives nothing. */
  enabled: boolean;
  /** Called once, after the window has gone. The copy belongs to the caller. */
  onResult: (copy: CleanCopyResult | undefined) => void;
};

/** Covers what is private on a photo, and makes a new photo of what is left. */
export function CleanCopyEditor({ input, enabled, onResult }: CleanCopyEditorProps) {
  // The function itself is passed, so React calls it for the first render and keeps that editing
  // for later ones.
  const [editing] = useState(createCleanCopyEditing);
  const state = useSyncExternalStore(editing.watch, editing.state);
  // The input the work began with, kept to compare later ones against it.
  const [first] = useState(input);
  const isWanted = enabled && isSame(first, input);
  const { isOpen } = state;
  const content = useRef<View>(null);
  const insets = useScreenInsets();
  const { width, height } = useWindowSize();
  const isWide = width > height;

  // Layout effects run before the effect below. If the editor is not wanted from the start, it is
  // closed before `open` is called, which then returns without preparing the photo.
  useLayoutEffect(() => {
    if (!isWanted) editing.close();
  }, [editing, isWanted]);
  // On unmount this aborts what runs. If a copy is drawn but not yet taken, `close` disposes of
  // it; one that `report` has taken is no longer pending and stays with the caller.
  useEffect(() => {
    void editing.open(first);
    return () => editing.close();
  }, [editing, first]);

  // A ref and not state: both ways to `report` can come before another render, and the second must
  // already see the mark.
  const isReported = useRef(false);
  // Does nothing while the window is open. Without a copy, after a cancel for example, `take`
  // gives undefined and the caller still hears of the end.
  const report = useSteadyHandler(() => {
    if (isReported.current || isOpen) return;
    isReported.current = true;
    onResult(editing.take());
  });
  // A window without an animation is gone by then; where none was shown, nobody would say so.
  useEffect(() => {
    if (isOpen) return;
    // The second request replaces the first in `frame`, so the cleanup cancels the one that is
    // still waiting.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(report);
    });
    return () => cancelAnimationFrame(frame);
  }, [isOpen, report]);

  // `close` takes an optional copy as its argument. The handlers therefore call it through a
  // function of their own: passed directly, it would get the press event as if that were the copy.
  return (
    <SequencedModal
      visible={isOpen}
      animationType="none"
      onRequestClose={() => editing.close()}
      onShow={() => focusInto(content.current)}
      onDismiss={report}
    >
      <View
        ref={content}
        testID="clean-copy-editor"
        aria-modal
        style={[
          styles.window,
          { paddingTop: insets.top, paddingBottom: insets.bottom, backgroundColor: colors.surface },
        ]}
      >
        <View style={styles.header}>
          <SectionText accessibilityRole="header" numberOfLines={1} style={[styles.title, { color: colors.ink }]}>
            {t('Чистая копия')}
          </SectionText>
          <View style={styles.cancel}>
            <EditorButton id="cancel" title={t('Отмена')} onPress={() => editing.close()} />
          </View>
        </View>
        <SectionText style={[styles.hint, { color: colors.muted }]}>
          {t('Фото обрабатывается на этом устройстве.')}
        </SectionText>
        <View style={[styles.work, isWide && styles.wide]}>
          <PhotoArea editing={editing} state={state} />
          <EditorPanel editing={editing} state={state} isBeside={isWide} />
        </View>
        <View style={styles.footer}>
          <EditorButton
            id="use"
            title={t('Использовать чистую копию')}
            accented
            disabled={!isEditable(state)}
            onPress={() => void editing.render()}
          />
        </View>
      </View>
    </SequencedModal>
  );
}

/**
 * Compares the fields, so a new object around the same values does not close the editor. `bytes`
 * is compared by reference, which spares going through a large photo at each render.
 */
function isSame(one: CleanCopyInput, other: CleanCopyInput): boolean {
  return one.uri === other.uri && one.name === other.name && one.mime === other.mime && one.bytes === other.bytes;
}

/**
 * `minHeight: 0` lets the middle part shrink, so that the header and footer keep their room in a
 * low window.
 */
const styles = StyleSheet.create({
  window: { flex: 1 },
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    paddingTop: uiSize(8),
    paddingHorizontal: uiSize(16),
  },
  title: { flex: 1, fontSize: uiSize(20), fontWeight: '700' },
  cancel: { minWidth: uiSize(96) },
  hint: { paddingHorizontal: uiSize(16), paddingBottom: uiSize(8), fontSize: uiSize(13) },
  work: { flex: 1, minHeight: 0 },
  wide: { flexDirection: 'row' },
  footer: { paddingHorizontal: uiSize(16), paddingVertical: uiSize(10) },
});
