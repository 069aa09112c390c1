/*
 * Puts a link beside the letter that opens a window with partner ideas. The window loads the
 * catalogue for its kind of envelope as it mounts and shows it in the gallery. A chosen idea is
 * asked for once more by its id; its title and text go to `onSelect`, and then the window closes.
 * Both requests run through `ask`, which keeps one failure flag for them and drops whatever
 * arrives after closing.
 */
import { useEffect, useRef, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { language, t } from '@/core/i18n/language';
import { networkErrorNotice } from '@/core/i18n/readable-errors';
import { useInsets } from '@/platform/window-frame';
import { useMessengerSource } from '@/screens/shell/messenger-context';
import { brandName } from '@/ui/kit/brand/brand-name';
import { CloseButton } from '@/ui/kit/icons/icon-button';
import { SectionText } from '@/ui/kit/text/section-text';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { useEnvelopeAppearance } from '../look/appearance';
import type { EnvelopeMode } from '../looks/look-list';
import { type IdeaCatalog, loadIdeas, loadOffer, type PartnerIdea } from './catalogue';
import { cataloguePalette } from './catalogue-look';
import { NativeIdeaGallery } from './gallery';
import { IdeaButton } from './idea-parts';

type MailboxPartnerIdeasProps = { kind: EnvelopeMode; onSelect: (title: string, text: string) => void };

/** Leads from a letter that is being written to ideas for it. */
export function MailboxPartnerIdeas(props: MailboxPartnerIdeasProps) {
  const [isOpen, setOpen] = useState(false);
  const { palette } = useEnvelopeAppearance(props.kind);
  const close = () => setOpen(false);
  // `Ideas` is mounted just while the window is open, so every opening loads the catalogue afresh.
  // The key does the same when the kind changes: without it the load, which runs once per mount,
  // would leave the ideas of the former kind on show.
  return (
    <>
      <Pressable accessibilityRole="button" onPress={() => setOpen(true)} style={styles.link}>
        <SectionText style={[styles.linkText, { color: palette.accent }]}>
          {t(props.kind === 'together' ? 'Идеи для подарков' : 'Идеи, что положить в конверт')}
        </SectionText>
      </Pressable>
      {isOpen && (
        <SequencedModal animationType="fade" onRequestClose={close}>
          <Ideas key={props.kind} {...props} onClose={close} />
        </SequencedModal>
      )}
    </>
  );
}

function Ideas({ kind, onSelect, onClose }: MailboxPartnerIdeasProps & { onClose: () => void }) {
  const brand = brandName(language());
  const messenger = useMessengerSource();
  const { top, bottom } = useInsets();
  const [catalog, setCatalog] = useState<IdeaCatalog>();
  const [selecting, setSelecting] = useState<string>();
  const [hasFailed, setFailed] = useState(false);
  /** Whoever closes the window wants no answer any more. */
  const closing = useRef(new AbortController());

  // `work` makes the request and gives back a function that applies the result, so that the check
  // for closing fits between the two. A failure sets the flag and isn't thrown on, which both
  // callers rely on.
  const ask = async (work: (api: NonNullable<ReturnType<typeof apiOf>>) => Promise<() => void>) => {
    // Taken before the wait, so a request obeys the controller it started with even if the effect
    // has since put in a new one. Aborting doesn't stop the request, as the signal isn't passed
    // on; it makes the outcome be dropped.
    const { signal } = closing.current;
    setFailed(false);
    try {
      const done = await work(apiOf(messenger)!);
      if (!signal.aborted) done();
    } catch {
      if (!signal.aborted) setFailed(true);
    }
  };
  const load = () =>
    ask(async api => {
      const loaded = await loadIdeas(api, kind);
      return () => setCatalog(loaded);
    });
  const choose = async ({ id }: PartnerIdea) => {
    // A second choice during the first is ignored, so that the letter isn't filled twice.
    if (selecting) return;
    setSelecting(id);
    await ask(async api => {
      // The letter gets the title and text of this answer, not those already in the catalogue.
      const { title, text } = await loadOffer(api, kind, id);
      return () => {
        // Hands the words over first, as `onClose` takes this window away.
        onSelect(title, text);
        onClose();
      };
    });
    // Reached after a failure too, so the buttons can be pressed again.
    setSelecting(undefined);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, as the window opens
  useEffect(() => {
    // An aborted controller stays aborted, so each run of the effect needs its own. React's strict
    // mode runs it twice in development, and without this line the second load would be dropped.
    closing.current = new AbortController();
    void load();
    return () => closing.current.abort();
  }, []);
  // A failure without a catalogue brings the retry button. If the catalogue is already there, as
  // after a failed offer, the gallery stays below the message and the idea can be chosen again.
  return (
    <View style={[styles.window, { paddingTop: top, paddingBottom: bottom }]}>
      <View style={styles.header}>
        <View style={styles.words}>
          <SectionText style={styles.name}>{brand}</SectionText>
          <SectionText style={styles.text}>
            {`«${t(kind === 'together' ? 'Откроем вместе' : 'Открой, когда понадобится')}»`}
          </SectionText>
        </View>
        <CloseButton label={t('Закрыть')} color={cataloguePalette.ink} onPress={onClose} />
      </View>
      <ScrollView>
        {hasFailed && (
          <SectionText role="alert" style={styles.message}>
            {t(networkErrorNotice)}
          </SectionText>
        )}
        {hasFailed && !catalog && <IdeaButton secondary label={t('Повторить')} onPress={() => void load()} />}
        {!hasFailed && !catalog && <SectionText style={styles.message}>{t('Загружаем…')}</SectionText>}
        {catalog && (
          <NativeIdeaGallery
            catalog={catalog}
            busy={selecting !== undefined}
            selecting={selecting}
            onSelect={idea => void choose(idea)}
          />
        )}
      </ScrollView>
    </View>
  );
}

/**
 * Looked up at each request, so a retry can use a hub that wasn't there before.
 */
const apiOf = (messenger: ReturnType<typeof useMessengerSource>) => messenger.current().hub?.api;

const styles = StyleSheet.create({
  link: { minHeight: 44, justifyContent: 'center' },
  linkText: { fontSize: 16, fontWeight: '600' },
  window: { flex: 1, backgroundColor: cataloguePalette.page },
  header: { flexDirection: 'row', alignItems: 'center', paddingHorizontal: 16, paddingVertical: 8 },
  words: { flex: 1 },
  name: { fontSize: 28, fontWeight: '700', color: cataloguePalette.ink },
  text: { fontSize: 15, color: cataloguePalette.muted },
  message: { padding: 16, fontSize: 16, textAlign: 'center', color: cataloguePalette.ink },
});
