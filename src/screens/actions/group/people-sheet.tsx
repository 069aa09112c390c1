/*
 * Shows the people behind a message in a sheet, as one of two lists. With an emoji they come from
 * the reactions that the actions already hold. Without one they come from a server's answer, so
 * that list also has to show loading, errors and a button to ask again. Both use the same row and
 * leave the names to `nameOf`.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { clockTime } from '@/screens/message/bubble/meta-line';
import { Button } from '@/ui/kit/controls/button';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { NativeSheet } from '@/ui/kit/windows/native-sheet';
import { colors } from '@/ui/theme/themed-styles';
import type { GroupMessageActions } from './group-actions';

type PeopleSheetProps = {
  actions: GroupMessageActions;
  /** `known` is the name that came with the key. */
  nameOf: (publicKey: string, known?: string | null) => string;
  formatDay: (time: number) => string;
};

/** Who has read a message, or who has chosen an emoji for it. */
export function PeopleSheet(props: PeopleSheetProps) {
  // Closing clears `people`, which takes the sheet away, as its parent draws it only while that is
  // set.
  const { people, closePeople } = props.actions;
  return (
    <NativeSheet title={t(people?.emoji ? 'Кто отметил' : 'Кто прочитал')} onClose={closePeople}>
      {people?.emoji ? <Reactors {...props} emoji={people.emoji} /> : <Readers {...props} />}
    </NativeSheet>
  );
}

function Reactors({ actions: { reactors }, nameOf, formatDay, emoji }: PeopleSheetProps & { emoji: string }) {
  // The list can become empty while the sheet is open, when the last person with this emoji takes
  // it back or picks another.
  if (!reactors.length) return <Line>{t('Реакция удалена')}</Line>;
  return reactors.map(({ publicKey, time }) => (
    <Person key={publicKey} name={nameOf(publicKey)} emoji={emoji} time={time} formatDay={formatDay} />
  ));
}

function Readers({ actions, nameOf, formatDay }: PeopleSheetProps) {
  // Asking again drops the old answer, so the names give way to the loading line until the new one
  // comes. After a failure there is no answer either, which keeps the line about no readers from
  // showing when nothing is known.
  const { answer, error, isLoading, recheck } = actions.readers;
  // The notice about old messages stands above the names and doesn't replace them. An empty `name`
  // becomes a general word before `nameOf` gets it.
  return (
    <>
      {isLoading && <Line>{t('Загрузка…')}</Line>}
      {answer && !answer.readStateKnown && (
        <Line>{t('Для старых сообщений сведения о прочтении могут быть неполными.')}</Line>
      )}
      {answer?.readers.map(({ publicKey, name, readAt }) => (
        <Person key={publicKey} name={nameOf(publicKey, name || t('Участник'))} time={readAt} formatDay={formatDay} />
      ))}
      {answer?.readers.length === 0 && <Line>{t('Пока нет подтверждённых прочтений.')}</Line>}
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={[styles.line, { color: colors.red }]}>
          {error}
        </TransientNotice>
      )}
      <Button secondary compact disabled={isLoading} onPress={recheck}>
        {t('Обновить')}
      </Button>
    </>
  );
}

type PersonProps = { name: string; emoji?: string; time: number; formatDay: (time: number) => string };

function Person({ name, emoji, time, formatDay }: PersonProps) {
  // A time of 0 or less counts as unknown and shows a dash. Otherwise the day and the clock time
  // stand on two lines.
  return (
    <View style={styles.person}>
      <SectionText numberOfLines={2} style={[styles.name, { color: colors.ink }]}>
        {name}
      </SectionText>
      {emoji && <SectionText style={styles.emoji}>{emoji}</SectionText>}
      <SectionText style={[styles.time, { color: colors.muted }]}>
        {time > 0 ? `${formatDay(time)}\n${clockTime(time)}` : '—'}
      </SectionText>
    </View>
  );
}

const Line = ({ children }: { children: string }) => (
  <SectionText style={[styles.line, { color: colors.text }]}>{children}</SectionText>
);

const styles = StyleSheet.create({
  line: { fontSize: uiSize(14), lineHeight: uiSize(19) },
  person: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10), minHeight: uiSize(40) },
  name: { flex: 1, fontSize: uiSize(16) },
  emoji: { fontSize: uiSize(20) },
  time: { fontSize: uiSize(12), lineHeight: uiSize(16), textAlign: 'right' },
});
