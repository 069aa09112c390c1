/*
 * Lets an administrator edit, preview, save and publish a catalogue of ideas, one for each kind of
 * envelope. The draft lives in a store opened per kind: the screen reads its snapshot, and edits
 * go back as functions that compute their changes from the newest draft. Saving comes before
 * publishing, as publishing is offered only for a saved revision that isn't public yet. React keys
 * do much of the resetting: the kind remounts the whole editor, and the idea's id with the
 * revision remounts its card.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { Pressable, View } from 'react-native';
import { hex } from '@/core/crypto/codecs';
import { dateWriter } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import { type IdeaSettings, newIdea, type PartnerIdea } from '@/features/letters/ideas/catalogue';
import { NativeIdeaGallery } from '@/features/letters/ideas/gallery';
import { randomBytes } from '@/platform/random';
import { Button } from '@/ui/kit/controls/button';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { type Notice, useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { RevealedPart } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import type { EnvelopeMode } from '../../letters/looks/look-list';
import { discardAdmin, useAdminBack } from '../form/back-action';
import { AdminChoices } from '../form/fields';
import { HeldForm } from '../form/held-form';
import { AdminFailure, AdminPageHead, AdminSuccess } from '../form/page-parts';
import type { AdminSectionProps } from '../section-props';
import { type CatalogueDraft, MOST_IDEAS, openCatalogueDraft, previewOf } from './catalogue-draft';
import { IdeaCard } from './idea-card';
import { pickIdeaPicture } from './idea-picture';
import { LookAndRules } from './look-and-rules';

/**
 * Each kind has its own draft store, so choosing another one here changes the catalogue being
 * edited, not a filter on it.
 */
const kinds: readonly (readonly [EnvelopeMode, string])[] = [
  ['together', 'Откроем вместе'],
  ['support', 'Открой, когда понадобится'],
];
/**
 * `as const` keeps the first members as literals; the type of the `page` state is derived from
 * them, so a page is added here and then given its branch in the JSX.
 */
const pages = [
  ['ideas', 'Идеи'],
  ['settings', 'Оформление и правила'],
  ['preview', 'Предпросмотр'],
] as const;

const formatTime = dateWriter({ dateStyle: 'medium', timeStyle: 'short' });

/** The ideas that people can put into their letters: prepared here, and seen once they are published. */
export function AdminTogether(props: AdminSectionProps) {
  const [kind, setKind] = useState<EnvelopeMode>('together');
  // The key mounts a new `Catalogue` for another kind. Without it the store opened for the first
  // kind would stay in use, along with its draft and the open page.
  return <Catalogue key={kind} {...props} kind={kind} onKind={setKind} />;
}

type CatalogueProps = AdminSectionProps & { kind: EnvelopeMode; onKind: (kind: EnvelopeMode) => void };

function Catalogue({ client, kind, onKind, minimal, onBack, backRef }: CatalogueProps) {
  // The initializer runs at mounting only, so one store serves this component for its whole life
  // and later values of `client` or `kind` don't reach it.
  const [{ store, publish }] = useState(() => openCatalogueDraft(client, kind));
  const { draft, busy, authorized, conflict, error, notice } = useSyncExternalStore(store.subscribe, store.getSnapshot);
  // Loads once per store. Disposing on unmount keeps the store of a kind that was left from going
  // on behind the next one.
  useEffect(() => {
    void store.load();
    return () => store.dispose();
  }, [store]);
  const [page, setPage] = useState<(typeof pages)[number][0]>('ideas');
  const [failure, fail] = useNotice();
  const upload = useTask();
  // Store work and a picture under way count alike: either one holds the form and is reported to
  // the handler for leaving.
  const isBusy = busy || upload.isBusy;
  // Read from the store itself, not from the snapshot, so it is as fresh as the last render.
  const { dirty } = store;
  const leave = useAdminBack(backRef, onBack, { dirty, busy: isBusy });
  // Switching drops the draft together with its store, so unsaved changes go through
  // `discardAdmin` first. Choosing the current kind again does nothing and asks nothing.
  const choose = (next: EnvelopeMode) => {
    if (next === kind) return;
    if (dirty) discardAdmin(() => onKind(next));
    else onKind(next);
  };

  /** A picture takes its time: what has changed meanwhile stays. */
  const change = (changesOf: (draft: CatalogueDraft) => Partial<CatalogueDraft>) => {
    // Read at the moment of the change, not taken from the render that created the callback. An
    // upload begun before the title was edited would otherwise put the old title back.
    const latest = store.getSnapshot().draft;
    // The merge is shallow: `changesOf` has to return `items` or `settings` whole, with the
    // untouched parts copied in. Before a draft is loaded the change is dropped.
    if (latest) store.edit({ ...latest, ...changesOf(latest) });
  };

  return (
    <>
      <AdminPageHead title="Вместе" busy={isBusy} onLeave={leave} />
      <SectionText style={g.small}>
        {`${t((draft?.model ?? (minimal ? 'eea' : 'ru')) === 'ru' ? 'РОССИЯ · RUB' : 'ЕЭЗ · НЕЗАВИСИМЫЙ КАТАЛОГ')}\n${t('Наполнение и настройки другого сервера здесь не изменяются.')}`}
      </SectionText>
      {/* It goes when letters have the button of `MailboxPartnerIdeas`. */}
      <SectionText style={g.small}>
        {t('Пользователи пока не видят идей, даже опубликованных: в письмах ещё нет кнопки, которая к ним ведёт.')}
      </SectionText>
      <HeldForm isHeld={isBusy}>
        <AdminChoices label="Разделы каталога «Вместе»" value={kind} options={kinds} onChange={choose} />
        {draft && (
          <>
            <AdminChoices label="Редактор каталога" value={page} options={pages} onChange={setPage} />
            <SectionText style={g.small}>
              {`${t('Активных идей: {0}', [draft.items.filter(({ active }) => active).length])} · ${t('Версия {0}', [draft.revision])}`}
            </SectionText>
            {page === 'ideas' && (
              <Ideas
                draft={draft}
                change={change}
                failure={failure}
                onUpload={take =>
                  void upload.run(async () => {
                    // Can take as long as the person needs, which is why the result goes through
                    // `take` and is merged into the draft of that later moment.
                    const picture = await pickIdeaPicture();
                    // Undefined means that nothing was chosen, and then the idea keeps the picture
                    // it has.
                    if (picture) take(picture);
                  }, fail)
                }
              />
            )}
            {page === 'settings' && (
              <LookAndRules
                draft={draft}
                change={(more: IdeaSettings) => change(({ settings }) => ({ settings: { ...settings, ...more } }))}
              />
            )}
            {page === 'preview' && (
              <>
                <SectionText style={g.small}>
                  {t(
                    'Предпросмотр черновика. Скрытые идеи не показаны; расписание начнёт действовать после публикации.',
                  )}
                </SectionText>
                <NativeIdeaGallery
                  key={draft.revision}
                  catalog={previewOf(draft)}
                  onSelect={() => {}}
                  busy={false}
                  preview
                />
              </>
            )}
            <State draft={draft} dirty={dirty} />
            <Button disabled={!dirty || conflict} onPress={() => void store.save()}>
              {t('Сохранить черновик')}
            </Button>
            <Button
              disabled={dirty || conflict || draft.publishedRevision === draft.revision}
              onPress={() => void publish(draft)}
            >
              {t('Опубликовать каталог')}
            </Button>
          </>
        )}
        {conflict && (
          <>
            <SectionText accessibilityRole="alert" style={g.error}>
              {t('На сервере новая версия. Ваш черновик остаётся в окне; загрузка заменит его.')}
            </SectionText>
            <Button secondary onPress={() => discardAdmin(() => void store.load())}>
              {t('Загрузить актуальную версию')}
            </Button>
          </>
        )}
        {!draft && !busy && (
          <Button secondary disabled={!authorized} onPress={() => void store.load()}>
            {t('Повторить')}
          </Button>
        )}
      </HeldForm>
      {isBusy && <SectionText style={g.body}>{t('Загружаем…')}</SectionText>}
      <AdminFailure text={error} />
      <AdminSuccess text={notice} />
    </>
  );
}

/**
 * Puts the draft's standing into words. Unsaved changes outrank the rest, because a comparison of
 * revisions says nothing about edits that no revision contains yet.
 */
function State({ draft, dirty }: { draft: CatalogueDraft; dirty: boolean }) {
  const { publishedRevision, revision, publishedAt } = draft;
  // With revision 5 and published revision 4 the draft is ready to publish; once 5 is published
  // too, the numbers match.
  const saved = publishedRevision === revision ? 'Эта версия опубликована' : 'Черновик готов к публикации';
  // A catalogue that nobody has begun is neither.
  const state = dirty ? 'Есть несохранённые изменения' : revision > 0 ? saved : '';
  return (
    <View>
      {state !== '' && <SectionText style={g.body}>{t(state)}</SectionText>}
      <SectionText style={g.small}>
        {publishedAt
          ? t('Последняя публикация: {0}', [formatTime(new Date(publishedAt).getTime())])
          : t('Каталог ещё не опубликован')}
      </SectionText>
    </View>
  );
}

type IdeasProps = {
  draft: CatalogueDraft;
  /**
   * Takes a function, not finished values, so that the changes are computed from the newest draft
   * even if this render is out of date.
   */
  change: (changesOf: (draft: CatalogueDraft) => Partial<CatalogueDraft>) => void;
  /**
   * `take` may be called much later, or not at all when no picture comes of it.
   */
  onUpload: (take: (picture: string) => void) => void;
  /** Why there is no picture. */
  failure: Notice | undefined;
};

/**
 * Shows the list with the card of the selected idea below it. Only the chosen id is state; the
 * idea is looked up in the draft on each render, so the card can't show a stale copy.
 */
function Ideas({ draft, change, onUpload, failure }: IdeasProps) {
  const { items, model, revision } = draft;
  // Undefined until somebody chooses or adds an idea; the first one is shown meanwhile.
  const [chosen, setChosen] = useState<string>();
  // Falls back to the first idea when the chosen one was removed or is absent from a newly loaded
  // draft. With an empty list it is undefined and no card appears.
  const selected = items.find(({ id }) => id === chosen) ?? items[0];
  // The list may fill the screen: what is chosen in it comes into sight.
  const Frame = selected?.id === chosen ? RevealedPart : View;
  // Goes by id, not by place or by the current selection: a picture lands in the idea it was
  // chosen for, and if that idea is gone, no other is touched.
  const changeIdea = (id: string, members: Partial<PartnerIdea>) =>
    change(({ items }) => ({ items: items.map(idea => (idea.id === id ? { ...idea, ...members } : idea)) }));
  const add = () => {
    // 16 random bytes make an id of 32 hex characters. It has to be unique, since selection,
    // changes and removal all go by it.
    const idea = newIdea(model, hex(randomBytes(16)));
    change(({ items }) => ({ items: [...items, idea] }));
    // Selects the new idea at once, so what is typed next goes into it and not into the one edited
    // before.
    setChosen(idea.id);
  };
  // The card is keyed by revision inside a frame keyed by id. After a save its fields mount again
  // and take their text from the draft: "de, fr," typed as countries then reads "DE, FR". Typing
  // alone changes neither key, so the focus and a half-written number survive.
  return (
    <>
      <Button secondary disabled={items.length >= MOST_IDEAS} onPress={add}>
        {`${t('Добавить идею')} ＋`}
      </Button>
      {items.map((idea, place) => (
        <Pressable
          key={idea.id}
          {...choiceProps('radio', idea === selected)}
          onPress={() => setChosen(idea.id)}
          style={[g.card, idea === selected && g.selected]}
        >
          <SectionText style={g.label}>
            {`${place + 1}. ${idea.title || t('Новая идея')}${idea.featured ? ' ★' : ''}`}
          </SectionText>
          <SectionText style={g.small}>{t(idea.active ? 'Включена' : 'Скрыта')}</SectionText>
        </Pressable>
      ))}
      {selected && (
        <Frame key={selected.id}>
          <IdeaCard
            key={revision}
            idea={selected}
            model={model}
            change={members => changeIdea(selected.id, members)}
            failure={failure}
            onUpload={() => onUpload(image => changeIdea(selected.id, { image }))}
            onRemove={() => change(({ items }) => ({ items: items.filter(({ id }) => id !== selected.id) }))}
          />
        </Frame>
      )}
    </>
  );
}
