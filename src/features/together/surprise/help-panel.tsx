import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import {
  EXPERIMENT_ITEM_LIMIT,
  EXPERIMENT_MAX_ITEMS,
  EXPERIMENT_NOTE_LIMIT,
  EXPERIMENT_TITLE_LIMIT,
} from '@/model/activities/experiment/packet';
import type { ExperimentIndex, ExperimentThread } from '@/model/activities/experiment/threads';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { type WarmPalette, warmTogetherPalette } from '@/ui/theme/warm-palette';
import { TogetherWarmArt } from '../tools/warm-art';
import { newestThreads } from './newest-threads';
import { type Experiment, WRONG_NUMBER } from './use-experiment';

type HelpPanelProps = { request: Experiment; index: ExperimentIndex };

/** A request for help, or a new one, and below it the earlier ones of the chat. */
export function HelpPanel({ request, index }: HelpPanelProps) {
  useLanguage();
  useThemePreference();
  const palette = warmTogetherPalette();
  const { ink, muted, accent, error: red } = palette;
  const { thread, error, notice, isMissing, isPossible } = request;
  const quiet = { color: muted };
  const state = stateOf(request);
  return (
    <View testID="experiment-panel-help" style={styles.column}>
      <Paper palette={palette} fill={palette.honey}>
        <View style={styles.row}>
          <View style={styles.grown}>
            <SectionText style={[styles.small, { color: accent }]}>{`${t('ТЕСТ')} · RIVU`}</SectionText>
            <SectionText style={[styles.title, { color: ink }]}>{t('Наши помогут')}</SectionText>
          </View>
          <TogetherWarmArt kind="help" size={94} />
        </View>
        <SectionText style={quiet}>
          {t('Без неловкого назначения ответственных. Кто может — откликнется, автор отметит, когда всё получилось.')}
        </SectionText>
      </Paper>
      {!isPossible && (
        <SectionText accessibilityRole="alert" style={{ color: red }}>
          {t(WRONG_NUMBER)}
        </SectionText>
      )}
      {error !== '' && (
        <SectionText testID="experiment-error" accessibilityRole="alert" style={{ color: red }}>
          {t(error)}
        </SectionText>
      )}
      {notice !== '' && !state && (
        <SectionText testID="experiment-saved" aria-live="polite" style={{ color: accent }}>
          {t(notice)}
        </SectionText>
      )}
      {state && (
        <SectionText testID="experiment-status" aria-live="polite" style={quiet}>
          {t(state)}
        </SectionText>
      )}
      {thread && <Request request={request} thread={thread} palette={palette} />}
      {thread || isMissing ? (
        <WarmButton
          palette={palette}
          id="experiment-new"
          label={`+ ${t('Новое событие')}`}
          request={request}
          onPress={request.beginNew}
        />
      ) : (
        <NewRequest request={request} palette={palette} />
      )}
      <View testID="experiment-history" style={styles.column}>
        <SectionText accessibilityRole="header" style={[styles.heading, { color: ink }]}>
          {t('Наши истории')}
        </SectionText>
        <History request={request} threads={newestThreads(index, 'help')} palette={palette} />
      </View>
      <SectionText style={[styles.small, quiet]}>
        {t(
          'Статус складывается из загруженной истории этого чата. Это тестовый совместный инструмент, а не глобальный журнал.',
        )}
      </SectionText>
    </View>
  );
}

/** Why nothing can be done with the request now. */
function stateOf({ thread, isMissing, isWaiting }: Experiment): string | undefined {
  if (thread?.conflict) return 'Получены разные версии действия одного участника. Продолжение приостановлено.';
  if (thread?.incomplete) return 'Часть действий отсутствует или удалена. Состояние пока нельзя подтвердить.';
  if (thread?.membersChanged) return 'Состав чата изменился. Начните новую историю для нынешних участников.';
  return isMissing || isWaiting ? 'Сохранено. Ждём обновления истории…' : undefined;
}

type PartProps = { request: Experiment; palette: WarmPalette };

function Request({ request, thread, palette }: PartProps & { thread: ExperimentThread }) {
  useLanguage();
  const { own, act, nameOf, isBlocked } = request;
  const { root, volunteers, resolved } = thread;
  const { title, note, items } = root.packet;
  const { ink, muted, accent } = palette;
  const isHelping = volunteers.includes(own);
  return (
    <View testID="experiment-current" style={styles.column}>
      <SectionText accessibilityRole="header" style={[styles.title, { color: ink }]}>
        {title}
      </SectionText>
      {note !== '' && <SectionText style={{ color: muted }}>{note}</SectionText>}
      <Paper palette={palette} fill={palette.mint} id="experiment-helper-board">
        <View style={styles.row}>
          <TogetherWarmArt kind="help" size={62} />
          <View style={styles.grown}>
            {items.map(item => (
              <SectionText key={item} style={{ color: ink }}>{`✧ ${item}`}</SectionText>
            ))}
          </View>
        </View>
        {volunteers.length ? (
          <View style={styles.chips}>
            {volunteers.map((key, place) => (
              <Chip key={key} palette={palette} place={place} label={`♡ ${key === own ? t('Вы') : nameOf(key)}`} />
            ))}
          </View>
        ) : (
          <SectionText style={{ color: muted }}>{t('Кто сможет помочь? Здесь появятся откликнувшиеся.')}</SectionText>
        )}
        {resolved ? (
          <SectionText testID="experiment-resolved" style={[styles.heading, { color: accent }]}>
            {`${t('Решение найдено')} ♡`}
          </SectionText>
        ) : (
          <View style={styles.chips}>
            <WarmButton
              isMain
              palette={palette}
              request={request}
              id="experiment-help"
              label={t(isHelping ? 'Сейчас не смогу' : 'Я помогу')}
              disabled={isBlocked}
              onPress={() => act(isHelping ? 'withdraw' : 'volunteer')}
            />
            {root.entry.author === own && (
              <WarmButton
                palette={palette}
                request={request}
                id="experiment-resolve"
                label={t('Получилось, спасибо!')}
                disabled={isBlocked}
                onPress={() => act('resolve')}
              />
            )}
          </View>
        )}
      </Paper>
    </View>
  );
}

function NewRequest({ request, palette }: PartProps) {
  useLanguage();
  const { draft, edit, isFree, canPublish, publish, people, own } = request;
  const { items } = draft;
  const { ink, muted } = palette;
  const field = { editable: isFree, placeholderTextColor: muted };
  return (
    <Paper palette={palette} id="experiment-create-board">
      <SectionTextInput
        {...field}
        testID="experiment-title"
        accessibilityLabel={t('Название')}
        placeholder={t('С чем нужна помощь?')}
        value={draft.title}
        onChangeText={title => edit({ title })}
        maxLength={EXPERIMENT_TITLE_LIMIT}
        style={[styles.title, styles.field, { color: ink }]}
      />
      <SectionTextInput
        {...field}
        multiline
        testID="experiment-note-input"
        accessibilityLabel={t('Записка')}
        placeholder={t('Что случилось и что уже попробовали?')}
        value={draft.note}
        onChangeText={note => edit({ note })}
        maxLength={EXPERIMENT_NOTE_LIMIT}
        style={[styles.field, { color: ink }]}
      />
      <View style={styles.chips}>
        {items.map((item, place) => (
          <View
            // biome-ignore lint/suspicious/noArrayIndexKey: what is written goes from field to field, the fields stay
            key={place}
            style={[styles.item, { backgroundColor: tint(palette, place), borderColor: palette.line }]}
          >
            <View style={styles.row}>
              <SectionText style={[styles.small, styles.grown, { color: muted }]}>
                {`${String(place + 1).padStart(2, '0')} ✦`}
              </SectionText>
              {items.length > 1 && (
                <Pressable
                  testID={`experiment-remove-${place}`}
                  accessibilityRole="button"
                  accessibilityLabel={`${t('Убрать')} ${place + 1}`}
                  disabled={!isFree}
                  hitSlop={10}
                  onPress={() => edit({ items: items.toSpliced(place, 1) })}
                >
                  <SectionText style={{ color: ink }}>×</SectionText>
                </Pressable>
              )}
            </View>
            <SectionTextInput
              {...field}
              multiline
              testID={`experiment-item-${place}`}
              accessibilityLabel={`${t('Пункт')} ${place + 1}`}
              placeholder={t('Что важно для решения')}
              value={item}
              onChangeText={text => edit({ items: items.with(place, text) })}
              maxLength={EXPERIMENT_ITEM_LIMIT}
              style={[styles.field, { color: ink }]}
            />
          </View>
        ))}
      </View>
      <View style={styles.chips}>
        {items.length < EXPERIMENT_MAX_ITEMS && (
          <WarmButton
            palette={palette}
            request={request}
            id="experiment-add-item"
            label={`+ ${t('Ещё карточка')}`}
            onPress={() => edit({ items: [...items, ''] })}
          />
        )}
        <WarmButton
          palette={palette}
          request={request}
          id="experiment-example"
          label={`✦ ${t('Попробовать пример')}`}
          onPress={() =>
            edit({
              title: t('Помогите настроить роутер'),
              note: t('Интернет пропал. Перезагрузка пока не помогла.'),
              items: [t('Нужно около пяти минут'), t('Можно объяснить в чате или созвониться')],
            })
          }
        />
      </View>
      <SectionText style={{ color: muted }}>{t('Вместе с вами')}</SectionText>
      <View style={styles.chips}>
        {people.map(({ publicKey, name }, place) => (
          <Chip key={publicKey} palette={palette} place={place} label={publicKey === own ? t('Вы') : name} />
        ))}
      </View>
      <WarmButton
        isMain
        palette={palette}
        request={request}
        id="experiment-create"
        label={`${t('Отправить в чат')} ↗`}
        disabled={!canPublish}
        onPress={publish}
      />
    </Paper>
  );
}

function History({ request, threads, palette }: PartProps & { threads: readonly ExperimentThread[] }) {
  useLanguage();
  if (!threads.length) {
    return <SectionText style={{ color: palette.muted }}>{t('Начните с маленького настоящего дела.')}</SectionText>;
  }
  return threads.map(thread => (
    <WarmButton
      key={thread.root.entry.message.id}
      palette={palette}
      request={request}
      id={`experiment-open-${thread.root.entry.message.id}`}
      label={thread.root.packet.title}
      onPress={() => request.open(thread)}
    />
  ));
}

type PaperProps = { palette: WarmPalette; fill?: string; id?: string; children: ReactNode };

function Paper({ palette: { paper, line }, fill = paper, id, children }: PaperProps) {
  return (
    <View testID={id} style={[styles.paper, { backgroundColor: fill, borderColor: line }]}>
      {children}
    </View>
  );
}

const tint = ({ honey, mint, rose, sky, lilac, peach }: WarmPalette, place: number) =>
  [honey, mint, rose, sky, lilac, peach][place % 6];

function Chip({ palette, place, label }: { palette: WarmPalette; place: number; label: string }) {
  return (
    <View style={[styles.chip, { backgroundColor: tint(palette, place) }]}>
      <SectionText style={{ color: palette.ink }}>{label}</SectionText>
    </View>
  );
}

type WarmButtonProps = PartProps & {
  id: string;
  label: string;
  onPress: () => void;
  disabled?: boolean;
  isMain?: boolean;
};

function WarmButton({ request, palette, id, label, onPress, disabled = false, isMain = false }: WarmButtonProps) {
  const { accent, onAccent, paper, line, ink } = palette;
  const isDisabled = disabled || !request.isFree;
  return (
    <Pressable
      testID={id}
      accessibilityRole="button"
      aria-disabled={isDisabled}
      disabled={isDisabled}
      onPress={onPress}
      style={[
        styles.button,
        isMain ? { backgroundColor: accent, borderColor: accent } : { backgroundColor: paper, borderColor: line },
        isDisabled && styles.faded,
      ]}
    >
      <SectionText style={{ color: isMain ? onAccent : ink }}>{label}</SectionText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  column: { gap: uiSize(12) },
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10) },
  grown: { flex: 1 },
  chips: { flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(8) },
  chip: { paddingHorizontal: uiSize(11), paddingVertical: uiSize(6), borderRadius: uiSize(14) },
  paper: { gap: uiSize(10), padding: uiSize(14), borderWidth: StyleSheet.hairlineWidth, borderRadius: uiSize(18) },
  item: {
    flexGrow: 1,
    flexBasis: '44%',
    gap: uiSize(4),
    padding: uiSize(10),
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: uiSize(14),
  },
  field: { padding: 0, minHeight: 36, textAlignVertical: 'top' },
  title: { fontSize: uiSize(22), fontWeight: '700' },
  heading: { fontSize: uiSize(16), fontWeight: '700' },
  small: { fontSize: uiSize(12) },
  button: {
    minHeight: 36,
    justifyContent: 'center',
    paddingHorizontal: uiSize(14),
    paddingVertical: uiSize(7),
    borderWidth: StyleSheet.hairlineWidth,
    borderRadius: uiSize(18),
  },
  faded: { opacity: 0.5 },
});
