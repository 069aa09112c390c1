/*
 * Shows what people said about the moments: the item that currently interrupts the voice message,
 * and the list of all questions with their answers. Neither card keeps state of its own. They draw
 * the insertion, the thread and the chosen key that they are given, and presses call `listening`,
 * whose new state comes back through the props. Voice entries can be played from the list, and
 * choosing a question makes it the target of what is written or spoken next.
 */
import { Pressable, View } from 'react-native';
import { formatVoiceDiscussionTime } from '@/core/formats/voice-discussion.words';
import { t } from '@/core/i18n/language';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';
import { Chip } from '@/ui/kit/controls/chip';
import { pressedProps } from '@/ui/kit/controls/choice-props';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { Card, looks } from './card';
import type { VoiceDiscussionQuestion, VoiceDiscussionThread } from './discussion-index';
import type { Insertion, Listening } from './listening';

/**
 * `isLocked` turns off the controls of both cards, so that the target doesn't change while
 * something is recorded or sent for it.
 */
type Shared = { listening: Listening; nameOf: (publicKey: string) => string; isLocked: boolean };

/** What was said at the moment that the voice message has come to. */
export function InsertionCard({ insertion, listening, nameOf, isLocked }: Shared & { insertion: Insertion }) {
  // The index stays within the items: an insertion starts at 0 with at least one question, and
  // `next` checks the length before it moves on. Voice items advance by themselves when they end,
  // texts wait for a press. `next` takes one item at a time, `skip` leaves out the rest, and both
  // lead back to the insertion's own moment.
  const item = insertion.items[insertion.index]!;
  return (
    <Card>
      <SectionText style={looks.title}>
        {`${formatVoiceDiscussionTime(insertion.atMs)} · ${nameOf(item.author)}`}
      </SectionText>
      <SectionText style={looks.text}>{wordsOf(item, t('Голос'))}</SectionText>
      {!item.message.voice && (
        <SectionText style={looks.hint}>{t('Прочитайте вставку и продолжите голосовое.')}</SectionText>
      )}
      <View style={looks.row}>
        <Chip isMain disabled={isLocked} onPress={listening.next}>
          {t('Продолжить')}
        </Chip>
        <Chip disabled={isLocked} onPress={listening.skip}>
          {t('К оригиналу')}
        </Chip>
      </View>
    </Card>
  );
}

type QuestionListProps = Shared & {
  thread: VoiceDiscussionThread;
  /** The key of the question that is being answered. */
  chosen: string | undefined;
  /** The user wants to answer one, and not only to see where it stands. */
  onAnswer: () => void;
};

/**
 * `shared` gathers what is left of the props, `onAnswer` included, and goes to each question
 * unchanged.
 */
export function QuestionList({ thread: { questions }, chosen, ...shared }: QuestionListProps) {
  return (
    <Card>
      <SectionText style={looks.title}>{`${t('Вопросы к моментам')} · ${questions.length}`}</SectionText>
      {!questions.length && (
        <SectionText style={looks.hint}>{t('Здесь можно начать разговор о конкретном моменте.')}</SectionText>
      )}
      {questions.map(question => {
        // This must be the same kind of key that `listening` stores for the chosen question, or
        // none would be highlighted. With nothing chosen, `chosen` is undefined and matches no
        // key.
        const key = entryKey(question.entry);
        return <Question key={key} {...shared} question={question} isChosen={key === chosen} />;
      })}
    </Card>
  );
}

type QuestionProps = Shared &
  Pick<QuestionListProps, 'onAnswer'> & { question: VoiceDiscussionQuestion; isChosen: boolean };

/**
 * There are two ways to choose: a press on the words only selects the question and its moment,
 * while the button below also asks for the field to write in.
 */
function Question({ question, isChosen, onAnswer, listening, nameOf, isLocked }: QuestionProps) {
  const { entry, atMs, answers } = question;
  const time = formatVoiceDiscussionTime(atMs);
  // Moves the voice message to the question's moment and silences it before the question is set,
  // as a seek clears any earlier choice.
  const choose = () => listening.answer(question);
  // Gives undefined for a text, which renders as nothing. Playing a clip leaves the chosen
  // question and the stored moment as they are.
  const playChip = (clip: ToolEntry) =>
    clip.message.voice && (
      <Chip disabled={isLocked} onPress={() => listening.play(clip)}>
        {t('Слушать')}
      </Chip>
    );
  return (
    <View style={[own.question, isChosen && own.chosen]}>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={`${t('Ответить на вопрос')} ${time}`}
        {...pressedProps(isChosen)}
        disabled={isLocked}
        onPress={choose}
      >
        <SectionText style={looks.title}>{`${time} · ${nameOf(entry.author)}`}</SectionText>
        <SectionText style={looks.text}>{wordsOf(entry, t('Вопрос'))}</SectionText>
      </Pressable>
      <View style={looks.row}>{playChip(entry)}</View>
      {answers.map(each => (
        <View key={entryKey(each)} style={own.answer}>
          <SectionText style={looks.hint}>{`${t('Ответ')} · ${nameOf(each.author)}`}</SectionText>
          <SectionText style={looks.text}>{wordsOf(each, t('Голос'))}</SectionText>
          {playChip(each)}
        </View>
      ))}
      <View style={looks.row}>
        <Chip
          disabled={isLocked}
          onPress={() => {
            // The question is chosen first, so that it is already the target when the field gets
            // the focus.
            choose();
            onAnswer();
          }}
        >
          {t('Ответить на вопрос')}
        </Chip>
      </View>
    </View>
  );
}

/** `spoken` stands for what can only be heard. */
function wordsOf({ message: { text, voice } }: ToolEntry, spoken: string): string {
  // A voice message shows the label and its length instead of `text`, which may be empty there.
  return voice ? `🎙 ${spoken} · ${formatVoiceDiscussionTime(voice.duration)}` : text;
}

/**
 * Answers are indented behind a line at their left, which sets them apart from the question they
 * belong to.
 */
const own = themedStyles(() => ({
  question: { gap: uiSize(8), padding: uiSize(10), borderRadius: uiSize(14) },
  chosen: { backgroundColor: colors.blueLight },
  answer: {
    gap: uiSize(4),
    alignItems: 'flex-start',
    marginLeft: uiSize(10),
    paddingLeft: uiSize(10),
    borderLeftWidth: 2,
    borderLeftColor: colors.line,
  },
}));
