/*
 * Draws the parts of letter pages for the two modes, support and together, under a picker of looks
 * for each. Choices hands a pick to envelopePreferences, while the pages and their helpers ask
 * useEnvelopeAppearance for the current id, palette and stationery, so no look is passed down from
 * the entry. Three titles of very different length and language run through covers, cards and
 * headings to show how the layouts cope. Handlers are mostly empty; the live ones are the pickers
 * and the button that restarts the countdown.
 */
import { type ReactNode, useState } from 'react';
import { useWindowDimensions, View } from 'react-native';
import { sharedTime } from '@/basics/shared-time';
import { t } from '@/core/i18n/language';
import { envelopePreferences, type StyleOf, useEnvelopeAppearance } from '@/features/letters/look/appearance';
import { EnvelopeContentPaper } from '@/features/letters/look/content-paper';
import { NativeSocialArt } from '@/features/letters/look/envelope-art';
import { socialEyebrow, socialHomeCards, TogetherEnvelopeCardArt } from '@/features/letters/look/home-cards';
import { JointBackdrop } from '@/features/letters/look/joint/backdrop';
import { JointCountdown } from '@/features/letters/look/joint/countdown';
import { JointPreviewCover } from '@/features/letters/look/joint/preview-cover';
import { JointWaitingCard } from '@/features/letters/look/joint/waiting-card';
import { SupportMailboxButton } from '@/features/letters/look/mailbox-button';
import { PAGE_MARGIN, usePageWidth, useSupportMailboxMetrics } from '@/features/letters/look/mailbox-sizes';
import { EnvelopeMediaFrame } from '@/features/letters/look/media-frame';
import { SupportCoverScene } from '@/features/letters/look/support/cover-scene';
import {
  SupportLetterCover,
  SupportOpenedHeading,
  SupportReadFoot,
} from '@/features/letters/look/support/letter-parts';
import { SupportMast } from '@/features/letters/look/support/masthead';
import { type EnvelopeMode, envelopeLooks, envelopeStyles } from '@/features/letters/looks/look-list';
import type { SocialLetter } from '@/model/letters/social-letter';
import { ServiceThemeChoices } from '@/ui/kit/controls/service-theme-choices';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import type { GalleryEntry } from '../entries';

// untranslated: people write the titles of letters, as long and in whatever language they like
const titles = [
  'Ура!',
  'Когда кажется, что ничего не получается, а впереди ещё целая тёмная долгая ночь',
  'Für den Abend nach der Geburtstagsüberraschung, an dem du so gar nichts vorhast',
];
/**
 * The cast only informs the compiler, so that the three names are plain strings. Nothing checks it
 * at run time: titles must keep at least three entries, in this order.
 */
const [short, longest, german] = titles as [string, string, string];

/**
 * Index 0 becomes a letter from 'me' and the other two come from 'peer', so both directions
 * appear. The ids are thirty-two 0s, 1s and 2s, which keeps them distinct as keys.
 */
const letters: SocialLetter[] = titles.map((title, index) => ({
  id: String(index).repeat(32),
  peer: 'c'.repeat(64),
  from: index ? 'peer' : 'me',
  title,
  text: title,
  mode: 'together',
  time: 1000,
  status: 'delivered',
}));

/**
 * Shared handler for the controls that must accept a press but have nothing to do here.
 */
const nothing = () => {};

/** As wide as the pages of letters, with their margins. */
function Page({ mode, children }: { mode: EnvelopeMode; children: ReactNode }) {
  // The background comes from the look chosen for this mode.
  const { palette } = useEnvelopeAppearance(mode);
  // Children that should reach the page edge undo the padding with a horizontal margin of
  // -PAGE_MARGIN, so the two must use the same constant. The hidden overflow cuts off whatever a
  // child draws beyond the page.
  return (
    <View
      testID={`letters-page-${mode}`}
      style={{
        width: usePageWidth(),
        alignSelf: 'center',
        paddingHorizontal: PAGE_MARGIN,
        paddingBottom: 24,
        gap: 16,
        overflow: 'hidden',
        backgroundColor: palette.background,
      }}
    >
      {children}
    </View>
  );
}

/**
 * The type parameter ties options, selection and saving to one mode, so a look of 'support' cannot
 * be saved as the look of 'together'.
 */
function Choices<Mode extends EnvelopeMode>({ mode }: { mode: Mode }) {
  // The annotation narrows the indexed list to the looks of this Mode, which gives the mapped ids
  // the type that ServiceThemeChoices expects.
  const styles: readonly StyleOf<Mode>[] = envelopeStyles[mode];
  return (
    <View style={{ paddingHorizontal: 32 }}>
      <ServiceThemeChoices<StyleOf<Mode>>
        label={mode}
        testPrefix={`letters-${mode}`}
        options={styles.map(id => ({ id, name: t(envelopeLooks[id].name), artwork: envelopeLooks[id].art }))}
        selected={useEnvelopeAppearance(mode).id}
        onSelect={envelopePreferences[mode].save}
      />
    </View>
  );
}

/**
 * Shows the mailbox button in five treatments: plain, compose with a plus, secondary with a back
 * icon, outlined with a long label, and disabled. Both pages use it, each with its own mode.
 */
function Buttons({ mode }: { mode: EnvelopeMode }) {
  const { id, palette } = useEnvelopeAppearance(mode);
  // The shared props are spread first in each button, so what is written after them adds to them
  // or wins.
  const button = { palette, lookId: id, onPress: nothing };
  return (
    <View style={{ gap: 10, backgroundColor: palette.background }}>
      <SupportMailboxButton {...button} label={t('Открыть письмо')} />
      <SupportMailboxButton {...button} label={t('Открыть письмо')} treatment="compose" plus />
      <SupportMailboxButton {...button} label={t('Вернуться к конвертам')} secondary icon="back" />
      <SupportMailboxButton {...button} label={t('Для первого открытия подключитесь к серверу.')} outlined />
      <SupportMailboxButton {...button} label={t('Открыть письмо')} disabled />
    </View>
  );
}

/**
 * Puts a round media frame, the longest title as body text and a plain media frame on the paper of
 * the current look. The coloured Views take the place of pictures: the first fills its frame
 * through flex, the second brings its own height of 160.
 */
function Contents({ mode }: { mode: EnvelopeMode }) {
  const { id, stationery } = useEnvelopeAppearance(mode);
  return (
    <EnvelopeContentPaper lookId={id} style={{ padding: 16, gap: 14 }}>
      <EnvelopeMediaFrame round>
        <View style={{ flex: 1, backgroundColor: '#8aa' }} />
      </EnvelopeMediaFrame>
      <SectionText style={{ color: stationery.ink, fontSize: 18, lineHeight: 26 }}>{longest}</SectionText>
      <EnvelopeMediaFrame>
        <View style={{ height: 160, backgroundColor: '#a98' }} />
      </EnvelopeMediaFrame>
    </EnvelopeContentPaper>
  );
}

/**
 * Shows the support page from masthead to foot, with the cover in four states: with a way back,
 * with an error, while opening, and offline.
 */
function Support() {
  const { id } = useEnvelopeAppearance('support');
  // These are the values of a cover at rest. Each cover spreads them first and then overrides
  // some; the third, for example, turns opening and disabled to true while online stays true.
  const cover = {
    name: 'Анна', // untranslated: a name
    online: true,
    onOpen: nothing,
    disabled: false,
    opening: false,
    loading: false,
    error: '',
  };
  // Only the first and last covers receive onBack, so the cover is seen both with and without it.
  // The shelf scene cancels the page margin and spans the full page width.
  return (
    <Page mode="support">
      <SupportMast back={nothing} search={nothing} />
      <Buttons mode="support" />
      <SupportLetterCover {...cover} title={short} onBack={nothing} />
      <SupportLetterCover {...cover} title={longest} error="Не удалось сохранить. Попробуйте ещё раз." />
      <SupportLetterCover {...cover} title={german} opening disabled />
      <SupportLetterCover {...cover} title={german} online={false} disabled onBack={nothing} />
      <View style={{ marginHorizontal: -PAGE_MARGIN }}>
        <SupportCoverScene id={id} title={longest} variant="shelf" />
      </View>
      <View>
        <SupportOpenedHeading title={longest} />
        <Contents mode="support" />
        <SupportReadFoot />
      </View>
    </Page>
  );
}

/**
 * Shows the together page: masthead, waiting cards, countdown, buttons, preview covers and paper.
 * The film, the seal and the wordmark come from the look itself, and the wordmark is skipped when
 * a look has no brand.
 */
function Together() {
  // Masthead is a component picked by the look, hence its capital letter; film and seal are placed
  // in the tree as they are.
  const { id, palette, Masthead, brand, film, seal } = useEnvelopeAppearance('together');
  const { fontScale } = useWindowDimensions();
  const { contentWidth } = useSupportMailboxMetrics();
  // The initialiser function runs only on the first render, so later renders leave the target
  // where it was. A plain JSX expression of sharedTime() + 5000 would move it forward on each
  // render. The button below sets a new target, again 5000 past the sharedTime() of the press.
  const [openAt, setOpenAt] = useState(() => sharedTime() + 5000);
  // The backdrop appears twice, first with list at the head of the page and at the end without it.
  // The second sits in a box 300 high that clips it, so it cannot spread over the parts above.
  return (
    <Page mode="together">
      <JointBackdrop list />
      <View style={{ marginHorizontal: -PAGE_MARGIN }}>
        {brand?.wordmark}
        <Masthead title={t('Откроем вместе')} />
      </View>
      {letters.map(letter => (
        <JointWaitingCard
          key={letter.id}
          lookId={id}
          letter={letter}
          width={contentWidth}
          peer="Анна Константинопольская-Рождественская" // untranslated: a name
          status={t('Вы откроете вдвоём, когда оба будете готовы.')}
          scale={fontScale}
          onOpen={nothing}
          onLongPress={nothing}
          actions={
            <View style={{ width: 44, height: 44, alignItems: 'center', justifyContent: 'center' }}>
              <Icon name="more" color={palette.ink} />
            </View>
          }
        />
      ))}
      <JointCountdown lookId={id} openAt={openAt} label={t('Вы откроете вдвоём, когда оба будете готовы.')} />
      <SupportMailboxButton
        palette={palette}
        lookId={id}
        label={t('Повторить')}
        onPress={() => setOpenAt(sharedTime() + 5000)}
      />
      <Buttons mode="together" />
      {titles.map(title => (
        <JointPreviewCover key={title} lookId={id} title={title} width={contentWidth} />
      ))}
      {film}
      <Contents mode="together" />
      {seal}
      <View style={{ height: 300, overflow: 'hidden' }}>
        <JointBackdrop list={false} />
      </View>
    </Page>
  );
}

/**
 * Lists the home cards with their art, eyebrow, title and hint, then the social art in its four
 * combinations of large and opened. The position goes to socialEyebrow along with the card, so
 * reordering the cards changes what it is given.
 */
function HomeCards() {
  return (
    <>
      {socialHomeCards.map((card, position) => (
        <View key={card.key} style={{ flexDirection: 'row', alignItems: 'center', gap: 12, paddingHorizontal: 32 }}>
          <TogetherEnvelopeCardArt kind={card.key} />
          <View style={{ flex: 1 }}>
            <SectionText style={{ color: colors.ink }}>{socialEyebrow(card, position)}</SectionText>
            <SectionText style={{ color: colors.ink }}>{t(card.title)}</SectionText>
            <SectionText style={{ color: colors.ink }}>{t(card.hint)}</SectionText>
          </View>
        </View>
      ))}
      <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: 24, paddingTop: 60, paddingHorizontal: 32 }}>
        {[false, true].flatMap(large =>
          [false, true].map(opened => <NativeSocialArt key={`${large} ${opened}`} large={large} opened={opened} />),
        )}
      </View>
    </>
  );
}

/**
 * The negative margin widens the column by 32 on each side so that the pages can use that room.
 * Choices and HomeCards pad themselves by the same 32 to return to the usual edge, so these
 * numbers must change together.
 */
export const entry: GalleryEntry = {
  title: 'Letters in every look',
  // Each picker stands directly above the page of its mode, so the effect of a choice is seen
  // beside it.
  draw: () => (
    <View style={{ gap: 16, marginHorizontal: -32 }}>
      <HomeCards />
      <Choices mode="support" />
      <Support />
      <Choices mode="together" />
      <Together />
    </View>
  ),
};
