/*
 * Shows the panel for help requests: the current request or the form for a new one, messages about
 * its state, and the list of earlier requests. Everything that can change comes in with the
 * request object, whose functions the buttons call to volunteer, withdraw, resolve, open another
 * thread or begin anew. The panel itself holds no state, so a press shows its effect only when a
 * new request object is passed down. One helper picks the single reason why nothing can be done,
 * and that reason takes the place of the usual notice.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ExperimentIndex, ExperimentThread } from '@/model/activities/experiment/threads';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { warmTogetherPalette } from '@/ui/theme/warm-palette';
import { TogetherWarmArt } from '../tools/warm-art';
import { Chip, type HelpPartProps, helpStyles, Paper, WarmButton } from './help-parts';
import { NewHelpRequest } from './new-help-request';
import { newestThreads } from './newest-threads';
import { BEGAN_BEFORE_YOU, type Experiment, WRONG_NUMBER } from './use-experiment';

/**
 * The index serves only the list of earlier requests at the bottom. All above it is drawn from the
 * request.
 */
type HelpPanelProps = { request: Experiment; index: ExperimentIndex };

/** A request for help, or a new one, and below it the earlier ones of the chat. */
export function HelpPanel({ request, index }: HelpPanelProps) {
  const palette = warmTogetherPalette();
  const { ink, muted, accent, error: red } = palette;
  // error and notice are empty strings when there is nothing to say. Both hold keys for t, as the
  // state does, and are translated where they are shown.
  const { thread, error, notice, isMissing, isPossible } = request;
  const quiet = { color: muted };
  // While there is such a reason, the notice stays away, so that a success message never stands
  // beside an explanation of why things are stuck. An error is shown in either case.
  const state = stateOf(request);
  // The form appears only when there is neither a thread nor one that is still missing. Otherwise
  // a button offers a new event, so that a request that was saved but hasn't shown up yet isn't
  // mistaken for none. The button hands the current thread to beginNew only when the request is
  // stopped, and undefined in all other cases.
  return (
    <View testID="experiment-panel-help" style={styles.column}>
      <Paper palette={palette} fill={palette.honey}>
        <View style={helpStyles.row}>
          <View style={helpStyles.grown}>
            <SectionText style={[helpStyles.small, { color: accent }]}>{`${t('ТЕСТ')} · RIVU`}</SectionText>
            <SectionText style={[helpStyles.title, { color: ink }]}>{t('Наши помогут')}</SectionText>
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
        <TransientNotice testID="experiment-saved" aria-live="polite" style={{ color: accent }}>
          {t(notice)}
        </TransientNotice>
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
          onPress={() => request.beginNew(request.isStopped ? thread : undefined)}
        />
      ) : (
        <NewHelpRequest request={request} palette={palette} />
      )}
      <View testID="experiment-history" style={styles.column}>
        <SectionText accessibilityRole="header" style={[styles.heading, { color: ink }]}>
          {t('Наши истории')}
        </SectionText>
        <History request={request} threads={newestThreads(index, 'help')} palette={palette} />
      </View>
      <SectionText style={[helpStyles.small, quiet]}>
        {t(
          'Статус складывается из загруженной истории этого чата. Это тестовый совместный инструмент, а не глобальный журнал.',
        )}
      </SectionText>
    </View>
  );
}

/** Why nothing can be done with the request now. */
function stateOf({ thread, isStopped, isDeleted, isMissing, isWaiting }: Experiment): string | undefined {
  // Checked first because the other reasons build on the history: with actions absent, that is
  // what people have to know, even if the request is stopped or deleted too.
  if (thread?.incomplete) return 'Часть действий отсутствует или удалена. Состояние пока нельзя подтвердить.';
  if (isStopped) return BEGAN_BEFORE_YOU;
  if (isDeleted) return 'Сообщение удалено.';
  // Missing and waiting look the same to the user, so they share a text. Undefined means that the
  // request can be used, and lets the notice through.
  return isMissing || isWaiting ? 'Сохранено. Ждём обновления истории…' : undefined;
}

function Request({ request, thread, palette }: HelpPartProps & { thread: ExperimentThread }) {
  // own is the user's key, as it stands in the list of volunteers and as the author of an entry.
  // isBlocked concerns the actions on this request and comes on top of the general check in each
  // button.
  const { own, act, nameOf, isBlocked } = request;
  const { root, volunteers, resolved } = thread;
  const { title, note, items } = root.packet;
  const { ink, muted, accent } = palette;
  // Taken from the thread and not kept here, so label and action of the button always fit each
  // other: for a volunteer it offers to withdraw, for anybody else to help. It turns around once
  // the thread lists the change.
  const isHelping = volunteers.includes(own);
  // Only the author of the first message gets the button that ends the request. Once it is
  // resolved, both buttons give way to the closing line, while the chips of those who volunteered
  // stay. Each chip takes its colour from its place in the list, so the colours move up when
  // somebody before it withdraws.
  return (
    <View testID="experiment-current" style={styles.column}>
      <SectionText accessibilityRole="header" style={[helpStyles.title, { color: ink }]}>
        {title}
      </SectionText>
      {note !== '' && <SectionText style={{ color: muted }}>{note}</SectionText>}
      <Paper palette={palette} fill={palette.mint} id="experiment-helper-board">
        <View style={helpStyles.row}>
          <TogetherWarmArt kind="help" size={62} />
          <View style={helpStyles.grown}>
            {items.map(item => (
              <SectionText key={item} style={{ color: ink }}>{`✧ ${item}`}</SectionText>
            ))}
          </View>
        </View>
        {volunteers.length ? (
          <View style={helpStyles.chips}>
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
          <View style={helpStyles.chips}>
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

/**
 * Lists the threads in the order it gets them.
 */
function History({ request, threads, palette }: HelpPartProps & { threads: readonly ExperimentThread[] }) {
  // The hint stands in for the list until the chat has its first request.
  if (!threads.length) {
    return <SectionText style={{ color: palette.muted }}>{t('Начните с маленького настоящего дела.')}</SectionText>;
  }
  // The id of the first message identifies a thread, both as the key and in the id of the button.
  // The buttons come back as a bare array, so the column around them in the panel sets their
  // spacing.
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

const styles = StyleSheet.create({
  column: { gap: uiSize(12) },
  heading: { fontSize: uiSize(16), fontWeight: '700' },
});
