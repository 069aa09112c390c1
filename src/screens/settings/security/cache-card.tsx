/*
 * Shows how much room the temporary files take and clears them after a second press. CacheUsage
 * measures on its own, by a timer and when the app's state changes, and it knows of the cleaning
 * only through isCleaning. CacheCard holds the question, the task and the resulting message; when
 * its task ends, the flag falls and the size is measured afresh.
 */
import { useEffect, useState } from 'react';
import { View } from 'react-native';
import { locale, t } from '@/core/i18n/language';
import { spareTemporaryCache, temporaryDirectoryBytes } from '@/core/storage/cache/temporary-cache';
import { appState } from '@/platform/app-state';
import { files } from '@/platform/files';
import { Button } from '@/ui/kit/controls/button';
import { useTask } from '@/ui/kit/hooks/use-task';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';

const MEASURED_EVERY_MS = 15_000;
/**
 * Always two digits, so the text keeps its form from one measurement to the next.
 */
const TWO_DIGITS = { minimumFractionDigits: 2, maximumFractionDigits: 2 };

/** How much the app keeps for a while on this device, measured again and again while somebody sees it. */
function CacheUsage({ isCleaning }: { isCleaning: boolean }) {
  /** Nothing before it was measured, null when it can't be. */
  const [bytes, setBytes] = useState<number | null>();
  useEffect(() => {
    // No measuring while files are being removed. When the flag falls the effect runs again, so
    // the new size appears without waiting for the timer.
    if (isCleaning) return;
    let isLatest = true;
    const measure = async () => {
      // The timer keeps ticking in the background, but the directory isn't gone through there.
      if (appState.current !== 'active') return;
      // A failure becomes null and thus a text of its own; the next tick tries again.
      const measured = await temporaryDirectoryBytes(files.cache).catch(() => null);
      // A measurement begun before the cleaning, or before the card went away, would bring an
      // outdated size and is dropped.
      if (isLatest) setBytes(measured);
    };
    void measure();
    const timer = setInterval(measure, MEASURED_EVERY_MS);
    // On return to the app the size is measured at once instead of up to 15 seconds later.
    const unwatch = appState.watch(() => void measure());
    return () => {
      isLatest = false;
      clearInterval(timer);
      unwatch();
    };
  }, [isCleaning]);
  // Undefined and null must be told apart before the division; a measured 0 is a proper size and
  // is shown as such.
  const text = () => {
    if (bytes === undefined) return t('Проверяем…');
    if (bytes === null) return t('Размер кэша недоступен');
    // 2 ** 20 is 1,048,576, so 1,572,864 bytes are shown as 1.50, with the decimal sign of the
    // user's language.
    return t('Занято кэшем: {0} МБ', [new Intl.NumberFormat(locale(), TWO_DIGITS).format(bytes / 2 ** 20)]);
  };
  return (
    <SectionText accessibilityLiveRegion="polite" style={g.body}>
      {text()}
    </SectionText>
  );
}

/** Gives back the room of temporary files that nothing needs now. */
export function CacheCard() {
  // Swaps the single button for the question with its confirm and cancel buttons.
  const [isAsking, setAsking] = useState(false);
  const [message, setMessage] = useState('');
  const { isBusy, run } = useTask();
  const clean = () =>
    void run(async () => {
      // This gives the size and a function; nothing is asked to go before remove is called.
      const { bytes, remove } = await spareTemporaryCache();
      // If it fails, the question stays open, the error takes the place of the message, and the
      // user can confirm again.
      await remove();
      setAsking(false);
      // With 0 bytes the user reads that there was nothing to spare. The message is stored
      // untranslated and goes through t when drawn.
      setMessage(
        bytes > 0 ? 'Временные файлы очищены. Личные данные сохранены.' : 'Лишнего кэша нет. Личные данные сохранены.',
      );
    }, setMessage);
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Очистка кэша')}
      </SectionText>
      <CacheUsage isCleaning={isBusy} />
      {isAsking ? (
        <>
          <SectionText style={g.body}>{t('Очистить старые временные файлы?')}</SectionText>
          <Button compact disabled={isBusy} onPress={clean}>
            {t('Подтвердить очистку')}
          </Button>
          <Button compact secondary disabled={isBusy} onPress={() => setAsking(false)}>
            {t('Отмена')}
          </Button>
        </>
      ) : (
        <Button
          compact
          secondary
          disabled={isBusy}
          onPress={() => {
            // Removes the result of the last cleaning before the question appears.
            setMessage('');
            setAsking(true);
          }}
        >
          {t('Очистить кэш')}
        </Button>
      )}
      {message !== '' && (
        <SectionText accessibilityLiveRegion="polite" style={g.small}>
          {t(message)}
        </SectionText>
      )}
    </View>
  );
}
