import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { CHALLENGE_COMMENT_LIMIT } from '@/model/activities/challenge/packet';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { ChallengeButton } from '../look/button';
import { useChallengeLook, useUnits } from '../look/challenge-look';
import { ChallengeField } from '../look/field';
import { ChallengeNotice } from '../look/notice';
import { PhotoFrame } from '../look/photo-frame';
import { ChallengeRow } from '../look/row';
import { ChallengeSurface } from '../look/surface';
import { Words } from '../look/words';
import type { MediumSource } from '../media/medium';
import { OwnMedium } from '../media/own-medium';
import { StepStill } from '../media/step-medium';
import type { ChallengeSession } from '../session/use-challenge-session';
import { SessionPage, type SessionProps } from './session-page';

const sources: readonly { source: MediumSource; title: string; icon: IconName }[] = [
  { source: 'photo', title: 'Снять фото', icon: 'photo' },
  { source: 'video', title: 'Записать видео', icon: 'video' },
  { source: 'gallery', title: 'Из галереи', icon: 'copy' },
];

const taskOf = ({ isCreating, form, thread }: ChallengeSession) =>
  isCreating ? form.description.trim() : thread?.root.packet.description;

/** From where the photo or video of a step comes. */
export function SourcePage({ session }: SessionProps) {
  useLanguage();
  const { isBusy, pick } = session;
  const { accent } = useChallengeLook();
  return (
    <SessionPage
      session={session}
      scene="source"
      title={t('Добавить свой шаг')}
      subtitle={taskOf(session) || t('Добавьте фото или видео своего шага.')}
    >
      {sources.map(({ source, title, icon }) => (
        <ChallengeRow
          key={source}
          id={`challenge-${source}`}
          title={t(title)}
          leading={<Icon name={icon} size={22} color={accent} />}
          disabled={isBusy}
          onPress={() => void pick(source)}
        />
      ))}
    </SessionPage>
  );
}

/** The user's own step: the first one of a new challenge, or an answer. */
export function StepPage({ session }: SessionProps) {
  useLanguage();
  const { page, chat, media, form, started, isCreating, isLocked, isExampleDue, isBusy, edit, open, pick, send } =
    session;
  const isPreview = page === 'preview';
  const hasStep = !!media.first || isLocked;
  const action = isLocked ? t('Продолжить отправку') : isCreating ? t('Запустить челендж') : t('Отправить');
  return (
    <SessionPage
      session={session}
      scene={isPreview ? 'preview' : 'first'}
      title={isCreating ? t('Первый шаг') : t('Добавить свой шаг')}
      subtitle={isPreview ? undefined : taskOf(session)}
      actions={[
        {
          id: 'challenge-send',
          label: hasStep ? action : t('Добавьте фото или видео'),
          primary: true,
          disabled: isExampleDue,
          onPress: () => (hasStep ? void send() : open('source')),
        },
      ]}
    >
      <View>
        <PhotoFrame width={172} height={isPreview ? 124 : 104}>
          {media.first ? (
            <OwnMedium medium={media.first} />
          ) : started ? (
            <StepStill chat={chat} entry={started.root.entry} />
          ) : (
            <EmptyFrame disabled={isBusy} onPress={() => open('source')} />
          )}
        </PhotoFrame>
        {media.first && !isLocked && (
          <IconButton
            testID="challenge-remove-first"
            icon="close"
            size={18}
            color="#ffffff"
            label={t('Очистить')}
            disabled={isBusy}
            onPress={() => {
              media.put('first');
              session.leave('preview');
            }}
            style={styles.corner}
          />
        )}
      </View>
      {isExampleDue && (
        <>
          <Words>{t('Выберите снова тот же файл примера')}</Words>
          <ChallengeButton
            id="challenge-reselect-example"
            label={t('Галерея')}
            primary
            disabled={isBusy}
            onPress={() => void pick('gallery', 'example')}
          />
        </>
      )}
      <Credit session={session} />
      <ChallengeField
        id="challenge-comment"
        label={t('Подпись · необязательно')}
        value={form.comment}
        onChange={comment => edit({ comment })}
        maxLength={CHALLENGE_COMMENT_LIMIT}
        disabled={isLocked}
      />
      {!isLocked && (
        <View style={styles.row}>
          <ChallengeButton
            id="challenge-source"
            label={t('Снять')}
            disabled={isBusy}
            isShared
            onPress={() => open('source')}
          />
          <ChallengeButton
            id="challenge-gallery"
            label={t('Из галереи')}
            disabled={isBusy}
            isShared
            onPress={() => void pick('gallery')}
          />
        </View>
      )}
    </SessionPage>
  );
}

function EmptyFrame({ disabled, onPress }: { disabled: boolean; onPress: () => void }) {
  useLanguage();
  const { accent } = useChallengeLook();
  const unit = useUnits();
  return (
    <Pressable
      testID="challenge-empty-frame"
      accessibilityRole="button"
      accessibilityLabel={t('Добавьте фото или видео')}
      disabled={disabled}
      onPress={onPress}
      style={[styles.empty, { gap: unit(3), padding: unit(10) }]}
    >
      <ChallengeSurface kind="row" />
      <Icon name="photo" size={32} color={accent} />
      <Words bold centred>
        {t('Добавьте фото или видео')}
      </Words>
      <Words size={7.6} centred>
        {t('Можно добавить фотографию или короткое видео в своём темпе.')}
      </Words>
    </Pressable>
  );
}

/** Whose step it was, when it comes from another group. */
function Credit({ session: { form } }: SessionProps) {
  useLanguage();
  if (!form.source) return null;
  return <Words centred>{`${t('Автор шага')} · ${form.source.authorName}`}</Words>;
}

/** Not all messages have gone out. */
export function RetryPage({ session }: SessionProps) {
  useLanguage();
  const { chat, media, started, isLocked, isCreating, form, thread, leave, send } = session;
  const hasStep = !!media.first || isLocked;
  return (
    <SessionPage
      session={session}
      scene="retry"
      title={isCreating ? form.title : (thread?.root.packet.title ?? '')}
      actions={[
        {
          id: 'challenge-resume-send',
          label: t('Продолжить отправку'),
          primary: true,
          onPress: () => (hasStep ? void send() : leave('retry')),
        },
      ]}
    >
      <ChallengeNotice
        scene="retry"
        title={t('Отправка прервана')}
        caption={t('Не удалось подготовить медиа. Черновик остаётся здесь.')}
      />
      <ChallengeRow
        id="challenge-saved-step"
        title={hasStep ? t('Первый шаг сохранён') : t('Выберите снова тот же файл первого шага')}
        surface="retry"
        leading={
          <PhotoFrame width={54} height={48}>
            {media.first ? (
              <OwnMedium medium={media.first} isStill />
            ) : (
              started && <StepStill chat={chat} entry={started.root.entry} />
            )}
          </PhotoFrame>
        }
        onPress={() => leave('retry')}
      />
    </SessionPage>
  );
}

/** A step that was carried on, before a challenge begins with it in another group. */
export function TransferPage({ session }: SessionProps) {
  useLanguage();
  const { media, targets, targetId, settle } = session;
  const target = targets().find(({ id }) => id === targetId);
  return (
    <SessionPage
      session={session}
      scene="transfer"
      title={t('Новый черновик')}
      actions={[
        {
          id: 'challenge-transfer-people',
          label: t('Выбрать участников'),
          primary: true,
          disabled: !target,
          onPress: settle,
        },
      ]}
    >
      <ChallengeRow
        id="challenge-transfer-target"
        title={target?.name ?? t('Общий чат')}
        subtitle={t('Перед публикацией выберите участников.')}
      />
      <PhotoFrame width={172} height={122}>
        {media.first && <OwnMedium medium={media.first} />}
      </PhotoFrame>
      <Credit session={session} />
    </SessionPage>
  );
}

const styles = StyleSheet.create({
  corner: { position: 'absolute', top: 6, right: 6, borderRadius: 22, backgroundColor: '#00000080' },
  row: { flexDirection: 'row', gap: 8 },
  empty: { flex: 1, alignItems: 'center', justifyContent: 'center' },
});
