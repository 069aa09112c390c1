/*
 * Shows a single idea in full and offers two ways on: to the partner's site and into the letter.
 * The model and the settings of the catalogue decide which facts and buttons appear. Choosing
 * calls `onSelect` with the idea and leaves the rest to the caller. Opening the site goes through
 * a check of the link and, in some cases, a question; a refused link or a failed opening ends as a
 * text for `say`.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { showAlert } from '@/platform/alert-dialog';
import { openLink } from '@/platform/open-link';
import { SectionText } from '@/ui/kit/text/section-text';
import { Plate } from '../look/plate';
import { BAD_LINK, type IdeaCatalog, offerPrice, type PartnerIdea, partnerLink } from './catalogue';
import { catalogueIllustration, cataloguePalette } from './catalogue-look';
import { IdeaButton } from './idea-parts';

type IdeaDetailProps = {
  idea: PartnerIdea;
  catalog: Pick<IdeaCatalog, 'settings' | 'model'>;
  /** An offer is being asked for. */
  busy: boolean;
  /** That of this idea. */
  isSelecting: boolean;
  /** It is there to be looked at. */
  preview: boolean;
  onSelect: (idea: PartnerIdea) => void;
  /** Gets what went wrong, in Russian. */
  say: (text: string) => void;
};

/** All that there is to know of an idea. */
export function IdeaDetail({ idea, catalog, busy, isSelecting, preview, onSelect, say }: IdeaDetailProps) {
  const { settings, model } = catalog;
  const { title, text, partner, promoCode, image, motif, category, ribbon, url } = idea;
  // The address itself is checked on pressing, in `openPartner`. This flag also sets which button
  // stands out: with a link the site button is filled and the choice outlined, without one the
  // choice is filled.
  const hasLink = !!settings.allowLinks && url !== '';
  // Empty parts are dropped, so an idea without a ribbon or a price leaves no blank line.
  const lines = [category, ribbon, offerPrice(idea, model)].filter(Boolean);
  // In the 'eea' model a known partner is named whatever `showPartner` says; elsewhere the setting
  // decides.
  if (partner && (settings.showPartner || model === 'eea')) lines.push(`↗ ${partner}`);
  // While an offer is being asked for, `busy` blocks the choice but leaves the link usable;
  // preview blocks both. The promo code appears in the 'ru' model alone, as selectable text so
  // that it can be copied.
  return (
    <View style={styles.detail}>
      <View style={styles.picture}>
        <Plate source={image ? { uri: image } : catalogueIllustration(motif, true)} mode="cover" />
        {!image && <SectionText style={styles.tag}>{t('Иллюстрация')}</SectionText>}
      </View>
      <SectionText accessibilityRole="header" style={styles.title}>
        {title}
      </SectionText>
      <SectionText selectable style={styles.text}>
        {text}
      </SectionText>
      {lines.map(line => (
        <SectionText key={line} style={styles.line}>
          {line}
        </SectionText>
      ))}
      {model === 'ru' && settings.showPromo && promoCode !== '' && (
        <SectionText selectable style={styles.line}>{`${t('Промокод')}: ${promoCode}`}</SectionText>
      )}
      {hasLink && (
        <IdeaButton
          label={`${t('Сайт партнёра')} ↗`}
          disabled={preview}
          onPress={() => openPartner(url, model === 'eea' && !!settings.confirmLinks, say)}
        />
      )}
      <IdeaButton
        secondary={hasLink}
        label={t(isSelecting ? 'Проверяем предложение…' : 'Добавить в конверт')}
        disabled={busy || preview}
        onPress={() => onSelect(idea)}
      />
    </View>
  );
}

function openPartner(url: string, isAsked: boolean, say: (text: string) => void): void {
  const link = partnerLink(url);
  // Made before the check below but called just in the branches where a link exists, which is why
  // `link!` holds. The `catch` turns a failed opening into a notice instead of an unhandled
  // rejection.
  const open = () => void openLink(link!).catch(() => say('Не удалось открыть ссылку.'));
  if (!link) say(BAD_LINK);
  else if (!isAsked) open();
  else {
    const question = t('Открыть сайт партнёра? Вы перейдёте на внешний сайт.');
    showAlert(t('Сайт партнёра'), `${question}\n${new URL(link).hostname}`, [
      { text: t('Отмена'), style: 'cancel' },
      { text: t('Открыть'), onPress: open },
    ]);
  }
}

const { ink, muted, surface } = cataloguePalette;

const styles = StyleSheet.create({
  detail: { gap: 10, width: '100%', maxWidth: 560, alignSelf: 'center' },
  picture: { width: '100%', aspectRatio: 1.58, borderRadius: 14, overflow: 'hidden' },
  tag: {
    position: 'absolute',
    right: 8,
    bottom: 8,
    paddingHorizontal: 8,
    paddingVertical: 3,
    borderRadius: 8,
    overflow: 'hidden',
    fontSize: 11,
    color: muted,
    backgroundColor: surface,
  },
  title: { fontSize: 22, fontWeight: '700', color: ink },
  text: { fontSize: 16, lineHeight: 23, color: ink },
  line: { fontSize: 14, color: muted },
});
