/*
 * Shows one idea of a catalogue draft as an edit form. The card holds no state of its own: a
 * control hands `change` an object with just the member it edits, the owner merges that into the
 * draft, and the new value comes back through `idea`. Number and list fields are the exception,
 * since they keep their typed text from the moment they mount, and this is why the card depends on
 * its React key. Choosing a picture and removing the idea are left to the owner, because both
 * reach beyond a single member.
 */
import { Image, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { IdeaModel, IdeaMotif, PartnerIdea } from '@/features/letters/ideas/catalogue';
import { showAlert } from '@/platform/alert-dialog';
import { Button } from '@/ui/kit/controls/button';
import type { Notice } from '@/ui/kit/hooks/use-task';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { AdminChoices, AdminField, AdminToggle } from '../form/fields';
import { AdminFailure } from '../form/page-parts';
import { DateField, ListField, NumberField } from './idea-fields';
import { themeChoices } from './look-and-rules';

/**
 * Pairs of the stored value and its label, in the order they are offered. The type refuses a value
 * outside `IdeaMotif`, but it doesn't notice a missing one: a motif added to the type can't be
 * chosen until it has a row here.
 */
const motifs: readonly (readonly [IdeaMotif, string])[] = [
  ['gift', 'Подарок'],
  ['heart', 'Сердце'],
  ['journey', 'Путешествие'],
  ['letter', 'Письмо'],
  ['spark', 'Искра'],
];
/**
 * The code is both value and label, so 'EUR' becomes ['EUR', 'EUR']. `as const` keeps that a pair;
 * without it the type would be a plain array of strings.
 */
const currencies = ['EUR', 'GBP', 'CHF', 'NOK', 'SEK', 'DKK'].map(code => [code, code] as const);

type IdeaCardProps = {
  /**
   * The idea as the draft has it now. An `image` of '' means no picture: both the preview and the
   * button that takes it away depend on that.
   */
  idea: PartnerIdea;
  /**
   * Decides which fields follow the price: promo code, regions and cities for 'ru', otherwise
   * currency, countries and languages. Members of the other set aren't cleared, they just have no
   * field.
   */
  model: IdeaModel;
  /**
   * Takes only the members that differ, so the owner has to merge them over the idea. Replacing
   * the idea with them would lose the rest.
   */
  change: (members: Partial<PartnerIdea>) => void;
  /**
   * Returns nothing: the picture arrives later as a new `idea.image`, or the reason for its
   * absence as `failure`.
   */
  onUpload: () => void;
  /** Why there is no picture. */
  failure: Notice | undefined;
  onRemove: () => void;
};

/** All of one idea. Another idea, or another version of it, needs another React key. */
export function IdeaCard({ idea, model, change, onUpload, failure, onRemove }: IdeaCardProps) {
  // Only the destructive answer has an `onPress`, so cancelling leaves the draft as it was.
  const askToRemove = () =>
    showAlert(t('Удалить идею'), t('Удалить идею из черновика? Публикация изменится после сохранения и публикации.'), [
      { text: t('Отмена'), style: 'cancel' },
      { text: t('Удалить'), style: 'destructive', onPress: onRemove },
    ]);
  // Codes are brought to one case on their way up, so typing `de, fr` stores ['DE', 'FR'] while
  // the field goes on showing what was typed. An emptied number field gives null: the price keeps
  // it as "no price", but the rank turns it into 0 and so stays a number. The failure is keyed by
  // its id, so a second one with the same words still mounts a fresh message.
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Карточка идеи')}
      </SectionText>
      <AdminField label="Название идеи" value={idea.title} limit={80} onChange={title => change({ title })} />
      <AdminField
        label="Текст для конверта"
        multiline
        value={idea.text}
        limit={3000}
        onChange={text => change({ text })}
      />
      <AdminField
        label="Автор или партнёр"
        value={idea.partner}
        limit={120}
        onChange={partner => change({ partner })}
      />
      <AdminField label="Категория идеи" value={idea.category} limit={40} onChange={category => change({ category })} />
      <AdminField label="Ссылка партнёра (HTTPS)" value={idea.url} limit={600} onChange={url => change({ url })} />
      <AdminChoices
        label="Цветовая палитра"
        value={idea.theme}
        options={themeChoices}
        onChange={theme => change({ theme })}
      />
      <AdminChoices label="Иллюстрация" value={idea.motif} options={motifs} onChange={motif => change({ motif })} />
      <AdminField label="Подпись на карточке" value={idea.ribbon} limit={32} onChange={ribbon => change({ ribbon })} />
      {idea.image !== '' && (
        <Image
          source={{ uri: idea.image }}
          resizeMode="contain"
          accessibilityLabel={t('Иллюстрация')}
          style={{ height: uiSize(140) }}
        />
      )}
      <Button secondary onPress={onUpload}>
        {t('Загрузить изображение')}
      </Button>
      {failure && <AdminFailure key={failure.id} text={failure.text} />}
      {idea.image !== '' && (
        <Button secondary onPress={() => change({ image: '' })}>
          {t('Убрать изображение')}
        </Button>
      )}
      <SectionText style={g.small}>
        {t('Файл хранится на этом сервере. Внешние изображения не подгружаются.')}
      </SectionText>
      <NumberField
        label={model === 'ru' ? 'Цена, ₽ (необязательно)' : 'Цена (необязательно)'}
        value={idea.amount}
        onChange={amount => change({ amount })}
      />
      {model === 'ru' ? (
        <>
          <AdminField
            label="Промокод"
            value={idea.promoCode}
            limit={80}
            onChange={promoCode => change({ promoCode })}
          />
          <ListField label="Регионы через запятую" value={idea.regions} onChange={regions => change({ regions })} />
          <ListField label="Города через запятую" value={idea.cities} onChange={cities => change({ cities })} />
        </>
      ) : (
        <>
          <AdminChoices
            label="Валюта"
            value={idea.currency}
            options={currencies}
            onChange={currency => change({ currency })}
          />
          <ListField
            label="Коды стран через запятую (DE, FR)"
            value={idea.countries}
            onChange={codes => change({ countries: codes.map(code => code.toUpperCase()) })}
          />
          <ListField
            label="Коды языков через запятую (en, de)"
            value={idea.languages}
            onChange={codes => change({ languages: codes.map(code => code.toLowerCase()) })}
          />
        </>
      )}
      <AdminToggle label="Показывать идею" value={idea.active} onChange={active => change({ active })} />
      <AdminToggle label="Выделенная карточка" value={idea.featured} onChange={featured => change({ featured })} />
      <DateField label="Начало показа" value={idea.startsAt} onChange={startsAt => change({ startsAt })} />
      <DateField label="Окончание показа" value={idea.endsAt} onChange={endsAt => change({ endsAt })} />
      <SectionText style={g.small}>
        {t('Время указано в часовом поясе этого устройства. Пустые даты не ограничивают показ.')}
      </SectionText>
      <NumberField label="Порядок (меньше — раньше)" value={idea.rank} onChange={rank => change({ rank: rank ?? 0 })} />
      <Button danger onPress={askToRemove}>
        {t('Удалить идею')}
      </Button>
    </View>
  );
}
