/*
 * Draws a catalogue of ideas either as a list of cards or as the details of one idea. The
 * catalogue comes in whole through the props; the search hook narrows it, and the id of the
 * pressed card picks the opened idea from what is left. Choosing an idea is handed to the caller,
 * which tells back through `busy` and `selecting` how its request stands. Failures of a partner
 * link come up from the details through `say` and are shown above either view. In preview the
 * details stand under the cards, which can't be pressed.
 */
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { within } from '@/basics/within';
import { locale, t } from '@/core/i18n/language';
import { territoryName } from '@/platform/territory-name';
import { useWindowSize } from '@/platform/window-frame';
import { useNotice } from '@/ui/kit/hooks/use-task';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { Plate } from '../look/plate';
import { coverSize } from '../look/title-size';
import type { IdeaCatalog, PartnerIdea } from './catalogue';
import { catalogueAccent, catalogueIllustration, cataloguePalette, cataloguePictures } from './catalogue-look';
import { IdeaDetail } from './idea-detail';
import { useIdeaGallery } from './idea-filters';
import { IdeaButton, IdeaChip, IdeaFilter } from './idea-parts';

/** From this width on two cards can stand side by side. */
const WIDE = 720;

/**
 * What is searched for and which card is open are not among the props: the gallery holds both, so
 * unmounting it loses them.
 */
type NativeIdeaGalleryProps = {
  catalog: IdeaCatalog;
  onSelect: (idea: PartnerIdea) => void;
  /** An offer is being asked for: that of the idea with the id `selecting`. */
  busy: boolean;
  selecting?: string | undefined;
  /** All is shown at once, and nothing can be pressed. */
  preview?: boolean;
};

/** Ideas for what to put into a letter. */
export function NativeIdeaGallery(props: NativeIdeaGalleryProps) {
  const { catalog, onSelect, busy, selecting, preview = false } = props;
  // Two cards of 49% leave 2% of the row for the gap of 12, so the row must be at least 600 wide.
  // In a gallery as wide as a window of 720, the padding takes 24 on each side, which leaves 672
  // and thus 13.4 for the gap. Work this out again before changing `WIDE`, the gap or the padding.
  const { width } = useWindowSize();
  const { search, found, change, reset, categories, places, languages } = useIdeaGallery(catalog);
  // Holds the id and not the idea, so the details are looked up in the current catalogue at each
  // render. The empty text means that no card is open.
  const [openedId, setOpenedId] = useState('');
  const [notice, say] = useNotice();
  const { settings, model, items } = catalog;
  // If the id is not among the found ideas, as when a new catalogue lacks it, the list simply
  // shows again. Preview skips the lookup because the details are already under the cards.
  const opened = preview ? undefined : found.find(({ id }) => id === openedId);
  // Also leads back to the list, when given the empty id. The notice is emptied at the same time,
  // so that a failed link of one idea isn't still shown beside another.
  const open = (id: string) => {
    say('');
    setOpenedId(id);
  };
  // Used by the opened view and by the preview list. `selecting` is undefined while nothing is
  // asked for and then equals no id, so the button keeps its usual label.
  const detail = (idea: PartnerIdea) => (
    <IdeaDetail
      idea={idea}
      catalog={catalog}
      busy={busy}
      isSelecting={selecting === idea.id}
      preview={preview}
      onSelect={onSelect}
      say={say}
    />
  );
  // Takes the type first and gives back the function that `IdeaFilter` calls for a value. In the
  // 'eea' model values are turned into names for the current locale; otherwise they are shown as
  // they came, like 'Омск'. The search keeps the raw value either way.
  const nameOf = (type: 'region' | 'language') => (value: string) =>
    model === 'eea' ? territoryName(value, type, locale()) : value;
  // With `||` an empty title falls back as well as a missing one. The font size of the heading is
  // worked out from this text.
  const heading = settings.title || t('Каталог идей');
  // The notice is keyed by its id, so one with a new id is mounted afresh even if its text is the
  // same. An empty result has two readings: if the catalogue has items, the filters exclude them
  // and a reset is offered; if it has none, there is nothing to reset.
  return (
    <View style={[styles.gallery, { paddingHorizontal: within(width * 0.04, 12, 24) }]}>
      <Plate source={cataloguePictures.night} mode="repeat" />
      {notice && (
        <TransientNotice key={notice.id} accessibilityRole="alert" style={styles.notice}>
          {t(notice.text)}
        </TransientNotice>
      )}
      {opened ? (
        <>
          <IdeaButton secondary label={`‹ ${t('Каталог идей')}`} onPress={() => open('')} />
          {detail(opened)}
        </>
      ) : (
        <>
          <View style={[styles.head, { minHeight: within(width * 0.55, 164, 280) }]}>
            <View style={styles.hero}>
              <Plate source={cataloguePictures.hero} />
            </View>
            <SectionText
              accessibilityRole="header"
              style={[styles.heading, { fontSize: coverSize(heading, 0.36 * width, within(width * 0.095, 31, 43)) }]}
            >
              {heading}
            </SectionText>
            {!!settings.intro && <SectionText style={[styles.intro, styles.besideHero]}>{settings.intro}</SectionText>}
          </View>
          {places.length + languages.length > 0 && (
            <View style={styles.chips}>
              <IdeaFilter
                label={t(model === 'ru' ? 'Регион или город' : 'Страна предложения')}
                everything={t('Все направления')}
                values={places}
                value={search.place}
                onChange={place => change({ place })}
                nameOf={nameOf('region')}
              />
              <IdeaFilter
                label={t('Язык предложения')}
                everything={t('Все языки')}
                values={languages}
                value={search.language}
                onChange={language => change({ language })}
                nameOf={nameOf('language')}
              />
            </View>
          )}
          {categories.length > 0 && (
            <View style={styles.chips}>
              {['', ...categories].map(category => (
                <IdeaChip
                  key={category}
                  label={category || t('Все идеи')}
                  isChosen={category === search.category}
                  onPress={() => change({ category })}
                />
              ))}
            </View>
          )}
          {!found.length && (
            <SectionText style={styles.intro}>
              {t(items.length ? 'По этим фильтрам идей пока нет.' : 'Предложения партнёров появятся здесь позже.')}
            </SectionText>
          )}
          {!found.length && items.length > 0 && <IdeaButton secondary label={t('Сбросить фильтры')} onPress={reset} />}
          <View style={styles.cards}>
            {found.map(idea => (
              <View key={idea.id} style={{ width: settings.layout === 'grid' && width >= WIDE ? '49%' : '100%' }}>
                <IdeaCard
                  idea={idea}
                  accent={accentOf(idea, settings)}
                  disabled={preview}
                  onPress={() => open(idea.id)}
                />
                {preview && detail(idea)}
              </View>
            ))}
          </View>
        </>
      )}
    </View>
  );
}

type IdeaCardProps = { idea: PartnerIdea; accent: string | undefined; disabled: boolean; onPress: () => void };

/**
 * The picture takes 23% of the window width but stays between 65 and 105: at 400 it is 92 wide
 * and, by its ratio of 1.25, about 74 high. Without an `image` the illustration for `motif` is
 * used.
 */
function IdeaCard({ idea, accent, disabled, onPress }: IdeaCardProps) {
  const { width } = useWindowSize();
  const { title, text, image, motif } = idea;
  // Screen readers get the title alone, and the arrow is hidden from them. The accent comes last
  // in the style list, so it overrides the border colour of `card`; when it is undefined, that
  // colour stays.
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={title}
      disabled={disabled}
      onPress={onPress}
      style={[styles.card, accent !== undefined && { borderColor: accent }]}
    >
      <Plate source={cataloguePictures.card} mode="repeat" />
      <View style={[styles.picture, { width: within(width * 0.23, 65, 105) }]}>
        <Plate source={image ? { uri: image } : catalogueIllustration(motif)} mode="cover" />
      </View>
      <View style={styles.words}>
        <SectionText style={styles.title}>{title}</SectionText>
        <SectionText numberOfLines={2} style={styles.text}>
          {text}
        </SectionText>
      </View>
      <SectionText aria-hidden style={styles.title}>
        ›
      </SectionText>
    </Pressable>
  );
}

/**
 * An idea that isn't featured gets no accent, whatever its theme. A featured one uses its own
 * theme, or that of the catalogue if its own is null or undefined.
 */
const accentOf = ({ featured, theme }: PartnerIdea, settings: IdeaCatalog['settings']) =>
  featured ? catalogueAccent[theme ?? settings.theme] : undefined;

const { page, surface, line, ink, muted } = cataloguePalette;

/**
 * `hero` is pinned to the top, right and bottom of `head`, and its width follows from its height:
 * 164 high makes it 328 wide. What reaches past the edges of `head` is cut off by `overflow`, and
 * the limit of 45% keeps the texts on the left.
 */
const styles = StyleSheet.create({
  gallery: { gap: 14, paddingVertical: 14, backgroundColor: page },
  notice: { fontSize: 15, color: '#ffc0c8' },
  head: { justifyContent: 'center', gap: 8, padding: 16, borderRadius: 18, overflow: 'hidden' },
  hero: { position: 'absolute', top: 0, right: 0, bottom: 0, aspectRatio: 2 },
  // The picture keeps its left side free.
  besideHero: { maxWidth: '45%' },
  heading: { maxWidth: '45%', fontFamily: 'serif', fontWeight: '700', color: ink },
  intro: { fontSize: 15, lineHeight: 21, color: muted },
  chips: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  cards: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'space-between', gap: 12 },
  card: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    padding: 10,
    borderWidth: 1,
    borderColor: line,
    borderRadius: 16,
    overflow: 'hidden',
    backgroundColor: surface,
  },
  picture: { aspectRatio: 1.25, borderRadius: 10, overflow: 'hidden' },
  words: { flex: 1, gap: 4 },
  title: { fontSize: 17, fontWeight: '700', color: ink },
  text: { fontSize: 14, lineHeight: 19, color: muted },
});
