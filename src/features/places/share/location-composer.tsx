/*
 * Finds the user's position, shows it on a map and sends it to the chat, either as a text with a
 * caption or as a live share for a chosen time. Both ways run through send, which first gets a
 * position that is recent enough, then delivers it, and only after that empties the caption and
 * closes the sheet. Each delivery is wrapped by store, which brings the newest messages into view
 * once the message is reported as saved.
 */
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { awaitLocalMessageSave } from '@/chat/local-save';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import type { GeoPoint } from '@/model/messages/live-location';
import { formatStaticPlace, placeCaption, STATIC_PLACE_CAPTION_LIMIT } from '@/model/messages/place-text';
import { hasAppSettings, openAppSettings } from '@/platform/open-link';
import type { ToolChat } from '@/screens/chat/tools/chat-tool';
import { Button } from '@/ui/kit/controls/button';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { groupProps } from '@/ui/kit/controls/group-props';
import { useTask } from '@/ui/kit/hooks/use-task';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { NativeSheet } from '@/ui/kit/windows/native-sheet';
import { useUnsentWords } from '@/ui/kit/windows/unsent-words';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { PlaceFailure } from '../cards/place-window';
import { LocationMap } from '../map/location-map';
import { locationDefaultTextStyle, locationFontSize } from '../text-size';
import { useOwnPosition } from './use-own-position';

/**
 * In milliseconds, as are the durations built from it: 480 minutes make 28,800,000.
 */
const MINUTE = 60_000;
/**
 * The number is the React key, the mark of the chosen option and the value handed to
 * startLocation, so no two entries may share one.
 */
const DURATIONS = [
  ['15 минут', 15 * MINUTE],
  ['1 час', 60 * MINUTE],
  ['8 часов', 480 * MINUTE],
] as const;

type LocationComposerProps = Pick<ToolChat, 'replies' | 'showNewest'> & {
  chat: OpenChat;
  /**
   * Can't be missing here, though a chat may have none: the caller has to check that before it
   * shows the sheet.
   */
  locations: NonNullable<OpenChat['locations']>;
  onClose: () => void;
};

/** Sends where the user is: once, or for a while. */
export function LocationComposer({ chat, locations, replies, showNewest, onClose }: LocationComposerProps) {
  const { point, isLocating, isRefused, notice, say, locate, fresh } = useOwnPosition();
  const { isBusy, run } = useTask();
  // Turns true with the second button and never back while the sheet is mounted. The caption is
  // kept in this component, so words typed before the switch reappear in the field of the live
  // view.
  const [isLive, setLive] = useState(false);
  // Starts at the second entry, one hour.
  const [duration, setDuration] = useState<number>(DURATIONS[1][1]);
  const [caption, setCaption] = useState('');
  // What is sent and what counts as begun work is this result of placeCaption, while the field
  // goes on showing the raw text.
  const words = placeCaption(caption);
  useBegunWork(words !== '', 'app');
  // During a send the words are reported as empty, though the field still holds them in case the
  // send fails.
  useUnsentWords(isBusy ? '' : words);
  // A point alone isn't enough: the old one stays on the map while a new search runs, so
  // isLocating has to be checked as well. After a failed search the old point allows sending
  // again, and fresh then judges its age.
  const canSend = point !== undefined && !isLocating && !isBusy;

  // Takes the delivery as a function, because the position to send is known only after fresh has
  // answered. It may differ from the point that was on the map when the button was pressed.
  const send = (deliver: (point: GeoPoint) => Promise<unknown>) =>
    void run(async () => {
      // A point up to 30 s old is used as it is: one of 12 s goes out at once, one of 45 s is
      // measured again. If that fails, the await throws and nothing is delivered. If the sheet has
      // closed meanwhile, fresh gives undefined and the next line stops.
      const now = canSend && (await fresh());
      if (!now) return;
      await deliver(now);
      // Reached only when the delivery has succeeded. A failed one leaves both the words and the
      // sheet in place for another try.
      setCaption('');
      onClose();
    }, say);
  // Who had to wait for the server would begin a second time without a network, and then end only one of the two.
  const store = (start: (onSaved: () => void) => Promise<unknown>) =>
    awaitLocalMessageSave(saved =>
      start(() => {
        // Runs inside the save callback, not after the whole send, so the list moves as soon as
        // the message is reported as saved. It comes before saved(), which reports the save to
        // awaitLocalMessageSave.
        showNewest();
        saved();
      }),
    );
  // Picks three fields of the position, so the time of the measurement doesn't get into the text.
  const sendPlace = async ({ latitude, longitude, accuracy }: GeoPoint) => {
    // Settled before the message is stored, so that the same reply is used for sending and for
    // clearing.
    const replyTo = await replies?.replyForSend();
    const text = formatStaticPlace({ latitude, longitude, accuracy }, words);
    await store(saved => {
      // The reply is cleared only when the message is saved; if saving fails, it stays attached
      // for the next try. It must be passed along, so that clearSavedReply knows which one was
      // used.
      const onSaved = () => {
        replies?.clearSavedReply(replyTo);
        saved();
      };
      // Without a reply the last argument is the empty value itself, not an object with an empty
      // replyTo.
      return chat.sendText(text, onSaved, replyTo && { replyTo });
    });
  };
  // Hands over the whole position, with its time, unlike sendPlace. Duration and words are those
  // of the render in which the button was pressed.
  const share = (from: GeoPoint) => store(saved => locations.startLocation(from, duration, words, saved));

  const field = (
    <SectionTextInput
      accessibilityLabel={t('Сообщение к геопозиции')}
      placeholder={t('Добавить сообщение…')}
      placeholderTextColor={colors.muted}
      multiline
      maxLength={STATIC_PLACE_CAPTION_LIMIT}
      editable={!isBusy}
      value={caption}
      onChangeText={setCaption}
      style={looks.field}
    />
  );
  return (
    <NativeSheet title={t('Местоположение')} titleFontSize={21} busy={isBusy} onClose={onClose}>
      <SectionText style={looks.text}>{t('Ближе, даже когда вы далеко')}</SectionText>
      {point ? (
        <LocationMap point={point} />
      ) : (
        <View style={looks.noMap}>
          <SectionText style={looks.text}>
            {t(isLocating ? 'Определяем местоположение…' : 'Местоположение недоступно')}
          </SectionText>
        </View>
      )}
      <View style={styles.row}>
        <SectionText style={[looks.text, styles.growing]}>
          {point && t('Точность: около {0} м', [Math.round(point.accuracy)])}
        </SectionText>
        <Button compact secondary disabled={isLocating || isBusy} onPress={locate}>
          {t('Обновить')}
        </Button>
      </View>
      <PlaceFailure notice={notice} />
      {isRefused && hasAppSettings && (
        <Button compact secondary onPress={() => void run(openAppSettings, say)}>
          {t('Открыть настройки приложения')}
        </Button>
      )}
      {isLive ? (
        <>
          <SectionText accessibilityRole="header" style={looks.title}>
            {t('Делиться геоданными')}
          </SectionText>
          <View {...groupProps('radiogroup')} style={styles.row}>
            {DURATIONS.map(([title, value]) => (
              <Pressable
                key={value}
                {...choiceProps('radio', value === duration)}
                disabled={isBusy}
                onPress={() => setDuration(value)}
                style={[looks.choice, value === duration && looks.chosen]}
              >
                <SectionText style={[looks.text, value === duration && looks.chosenText]}>{t(title)}</SectionText>
              </Pressable>
            ))}
          </View>
          <View style={styles.row}>
            {field}
            <IconButton
              icon="send"
              size={22}
              color={colors.blue}
              label={t('Отправить геопозицию')}
              disabled={!canSend}
              onPress={() => send(share)}
              style={!canSend && styles.faded}
            />
          </View>
          <SectionText style={looks.hint}>{t('Точка на карте движется, пока у вас открыто приложение.')}</SectionText>
        </>
      ) : (
        <>
          {field}
          <Button disabled={!canSend} onPress={() => send(sendPlace)}>
            {t('Отправить точку')}
          </Button>
          <Button secondary disabled={!canSend} onPress={() => setLive(true)}>
            {t('Делиться геоданными')}
          </Button>
        </>
      )}
      <SectionText style={looks.hint}>
        {t(
          'OpenStreetMap получает область карты. Геопозиция отправляется собеседнику только после нажатия «Отправить».',
        )}
      </SectionText>
    </NativeSheet>
  );
}

/**
 * Built by a function, so the colours are read when themedStyles calls it and not once when the
 * module loads.
 */
const looks = themedStyles(() => ({
  text: { ...locationDefaultTextStyle, color: colors.ink },
  title: { fontSize: locationFontSize(16), fontWeight: '700', color: colors.ink },
  hint: { fontSize: locationFontSize(12), color: colors.muted },
  noMap: {
    height: uiSize(220),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(18),
    backgroundColor: colors.search,
  },
  field: {
    flex: 1,
    minHeight: uiSize(46),
    paddingHorizontal: uiSize(14),
    paddingVertical: uiSize(10),
    borderWidth: 1,
    borderRadius: uiSize(16),
    borderColor: colors.line,
    ...locationDefaultTextStyle,
    color: colors.ink,
  },
  choice: {
    flex: 1,
    minHeight: uiSize(44),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(14),
    backgroundColor: colors.search,
  },
  chosen: { backgroundColor: colors.blue },
  chosenText: { color: colors.onAccent },
}));

/**
 * Holds no colours, so a plain sheet made at load is enough.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(8) },
  growing: { flex: 1 },
  faded: { opacity: 0.4 },
});
