/*
 * Makes a covered copy of a photo in a message and passes that on for forwarding. `open` loads the
 * photo from the chat's source, the overlay shows the editor once `input` is there, and `finish`
 * prepares the result and gives it to `onReady` with a source that serves it. Hook and overlay
 * share `request`, while one AbortController at a time marks the work that still counts. Closing,
 * another source or a message that is no longer current aborts that work, and what it still brings
 * is dropped.
 */
import { useEffect, useRef, useState } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { type PreparedAttachment, prepareNativeAttachment } from '@/chat/media/prepare/attachment';
import { t } from '@/core/i18n/language';
import type { ChatMessage } from '@/model/messages/message-records';
import { ORIGINAL_MEDIA_QUALITY_SETTINGS } from '@/net/api/records/media-quality';
import { coveredPhoto, useCleanCopyAllowed } from '@/screens/actions/clean-copy/covered-photo';
import { CleanCopyEditor } from '@/screens/actions/clean-copy/editor';
import type { CleanCopyInput, CleanCopyResult } from '@/screens/actions/clean-copy/session';
import { Button } from '@/ui/kit/controls/button';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { colors } from '@/ui/theme/themed-styles';
import type { ForwardSource } from './forward-run';

type CleanCopyForwardProps = {
  /** The chat that has the photo. */
  source: ForwardSource | undefined;
  /** The chat still has this message with this photo. */
  isCurrent: (message: ChatMessage) => boolean;
  /** The copy is ready to be forwarded: a message, and what gives its photo. */
  onReady: (message: ChatMessage, source: ForwardSource) => void;
  onError: (message: ChatMessage) => void;
};

export type CleanCopyForward = ReturnType<typeof useCleanCopyForward>;

/** Covers what is private on the photo of a message, so that only the copy is forwarded. */
export function useCleanCopyForward({ source, isCurrent, onReady, onError }: CleanCopyForwardProps) {
  /** The message in work. Without `input` its photo is being loaded, or the copy prepared. */
  const [request, setRequest] = useState<{ message: ChatMessage; input?: CleanCopyInput }>();
  const work = useRef<AbortController>(undefined);
  const isAllowed = useCleanCopyAllowed() && !!source;
  // Worked out at each render, so a message that goes while its photo is being edited turns this
  // false, and the effect below gives the work up.
  const isValid = isAllowed && (!request || isCurrent(request.message));
  // The source handed out by `finish` asks this when the photo is fetched, which can be long after
  // this render.
  const isThere = useSteadyHandler(isCurrent);

  const reset = useSteadyHandler(() => {
    work.current?.abort();
    setRequest(undefined);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another chat ends what was begun in the former one
  useEffect(() => reset, [reset, source]);
  useEffect(() => {
    if (!isValid) reset();
  }, [isValid, reset]);

  /** A failure is told, unless the work was given up. */
  const run = async (message: ChatMessage, step: (signal: AbortSignal) => Promise<void>) => {
    // A new step ends the one before it. Each step keeps its own signal, because `work.current`
    // may belong to a later step by the time this one fails.
    work.current?.abort();
    work.current = new AbortController();
    const { signal } = work.current;
    try {
      await step(signal);
    } catch {
      // Has to come before `reset`, which aborts this same signal: asked afterwards, every failure
      // would look given up and none would be told.
      if (signal.aborted) return;
      reset();
      onError(message);
    }
  };

  return {
    request,
    isValid,
    reset,
    open: useSteadyHandler((message: ChatMessage) => {
      if (!isAllowed || !source || !isCurrent(message) || message.attachment?.kind !== 'image') return;
      setRequest({ message });
      void run(message, async signal => {
        const { meta, bytes } = await source.attachmentData(message, signal);
        const input = { uri: '', name: meta.name, mime: meta.mime, bytes };
        // Loading may finish in spite of the abort. Without this check a closed overlay would come
        // back as an editor.
        if (!signal.aborted) setRequest({ message, input });
      });
    }),
    finish: useSteadyHandler((copy: CleanCopyResult | undefined) => {
      // The copy belongs to this handler from here on: it is disposed of at once if it can't be
      // used, otherwise by `prepareCopy`. No copy at all just ends the request.
      if (!copy || !request || !isValid) {
        copy?.dispose();
        return reset();
      }
      const { message } = request;
      // Without `input` the overlay changes from the editor to the loading card while the copy is
      // prepared.
      setRequest({ message });
      void run(message, async signal => {
        const photo = await prepareCopy(copy, signal);
        if (signal.aborted) return;
        // The id and sender stay those of the original. Its text is emptied and its attachment
        // gives way to that of the copy.
        const covered: ChatMessage = { ...message, text: '', attachment: photo.meta };
        setRequest(undefined);
        onReady(covered, {
          async attachmentData() {
            // The copy is already in memory, yet it is refused once the original message is gone
            // from the chat.
            if (!isThere(message)) throw new Error('Исходное сообщение удалено или недоступно.');
            return photo;
          },
          voiceData: () => Promise.reject(new Error('A photo has no voice')),
        });
      });
    }),
  };
}

async function prepareCopy(copy: CleanCopyResult, signal: AbortSignal): Promise<PreparedAttachment> {
  try {
    const file = { id: copy.uri, kind: 'image' as const, ...coveredPhoto(copy) };
    // The `await` matters: with a bare `return`, `finally` would dispose of the copy while it is
    // still being prepared.
    return await prepareNativeAttachment(file, ORIGINAL_MEDIA_QUALITY_SETTINGS, signal);
  } finally {
    copy.dispose();
  }
}

/** What lies over a chat while a copy of one of its photos is made. */
export function CleanCopyOverlay({ forward }: { forward: CleanCopyForward }) {
  // Without a request this still shows the loading card, so it should be mounted only while there
  // is one.
  const { request, isValid, finish, reset } = forward;
  if (request?.input) return <CleanCopyEditor input={request.input} enabled={isValid} onResult={finish} />;
  return <CleanCopyLoading onClose={reset} />;
}

/**
 * The system's back action and the button both end in `reset`, which aborts the loading or
 * preparing behind this card.
 */
function CleanCopyLoading({ onClose }: { onClose: () => void }) {
  return (
    <SequencedModal transparent animationType="fade" onRequestClose={onClose}>
      <View style={styles.backdrop}>
        <View aria-modal style={[styles.card, { backgroundColor: colors.surface }]}>
          <ActivityIndicator color={colors.blue} />
          <SectionText accessibilityRole="header" style={[styles.title, { color: colors.ink }]}>
            {t('Чистая копия')}
          </SectionText>
          <Button secondary compact onPress={onClose}>
            {t('Отмена')}
          </Button>
        </View>
      </View>
    </SequencedModal>
  );
}

const styles = StyleSheet.create({
  backdrop: { flex: 1, alignItems: 'center', justifyContent: 'center', backgroundColor: '#102f4b66' },
  card: { width: '80%', maxWidth: 320, gap: uiSize(14), padding: uiSize(20), borderRadius: uiSize(20) },
  title: { fontSize: uiSize(17), fontWeight: '600', textAlign: 'center' },
});
