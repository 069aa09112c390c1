/*
 * Edits the settings that apply to a catalogue as a whole: its texts, its look and a set of
 * switches that depends on the model. It keeps no state; a control sends up the one setting it
 * changed, and the owner merges that over the others.
 */
import type { IdeaSettings, IdeaTheme } from '@/features/letters/ideas/catalogue';
import { AdminChoices, AdminField, AdminToggle } from '../form/fields';
import type { CatalogueDraft } from './catalogue-draft';

/**
 * Used for single ideas as well, so a palette added here is offered in both places.
 */
export const themeChoices: readonly (readonly [IdeaTheme, string])[] = [
  ['peach', 'Тёплый персик'],
  ['ink', 'Полночь'],
  ['forest', 'Тихий сад'],
  ['lilac', 'Лиловый вечер'],
];

const layouts = [
  ['editorial', 'Журнальная · первая выделенная крупнее'],
  ['grid', 'Равномерная сетка'],
] as const;

/**
 * Gives the names of the boolean settings. Other members map to `never` and drop out of the union;
 * `-?` keeps optional ones from adding undefined to it. A text setting such as `title` in the
 * lists below is thus a compile error.
 */
type Switch = {
  [Name in keyof IdeaSettings]-?: IdeaSettings[Name] extends boolean | undefined ? Name : never;
}[keyof IdeaSettings];
type Switches = readonly (readonly [Switch, string])[];

/**
 * Shown first, for either model.
 */
const common: Switches = [
  ['enabled', 'Каталог доступен пользователям'],
  ['allowLinks', 'Открывать сайты партнёров'],
];
const russian: Switches = [
  ['showPartner', 'Показывать партнёра'],
  ['showPromo', 'Показывать промокоды'],
  ['regionalFilters', 'Фильтры регионов и городов'],
];
/**
 * Used for a model other than 'ru', so 'ru' gets no switch for confirming links.
 */
const european: Switches = [
  ['countryFilters', 'Фильтры стран'],
  ['languageFilters', 'Фильтры языков'],
  ['confirmLinks', 'Подтверждать переход на внешний сайт'],
];

/**
 * `change` takes a partial set of settings, so the receiver must merge it and not store it as it
 * comes.
 */
type LookAndRulesProps = { draft: CatalogueDraft; change: (settings: IdeaSettings) => void };

/** How the whole catalogue looks, and what people may do in it. */
export function LookAndRules({ draft: { settings, model }, change }: LookAndRulesProps) {
  // An absent text shows as empty, and a switch is on only when its setting is exactly true, so an
  // absent one shows as off. Showing these defaults doesn't write them: a setting enters the draft
  // when somebody changes it.
  return (
    <>
      <AdminField
        label="Заголовок коллекции"
        value={settings.title ?? ''}
        limit={100}
        onChange={title => change({ title })}
      />
      <AdminField
        label="Вступление"
        multiline
        value={settings.intro ?? ''}
        limit={300}
        onChange={intro => change({ intro })}
      />
      <AdminChoices
        label="Цветовая палитра"
        value={settings.theme}
        options={themeChoices}
        onChange={theme => change({ theme })}
      />
      <AdminChoices
        label="Композиция карточек"
        value={settings.layout}
        options={layouts}
        onChange={layout => change({ layout })}
      />
      {[...common, ...(model === 'ru' ? russian : european)].map(([name, label]) => (
        <AdminToggle
          key={name}
          label={label}
          value={settings[name] === true}
          onChange={isOn => change({ [name]: isOn })}
        />
      ))}
    </>
  );
}
