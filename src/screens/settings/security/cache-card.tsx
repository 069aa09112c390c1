import { useEffect, useState } from 'react';
import { View } from 'react-native';
import { fileSize } from '@/core/formats/attachment';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { spareTemporaryCache, temporaryDirectoryBytes } from '@/core/storage/cache/temporary-cache';
import { appState } from '@/platform/app-state';
import { files } from '@/platform/files';
import { Button } from '@/ui/kit/pages/button';
import { g } from '@/ui/kit/pages/page-styles';
import { useTask } from '@/ui/kit/pages/use-task';
import { SectionText } from '@/ui/kit/text/section-text';
import { useThemePreference } from '@/ui/theme/theme-preference';

const MEASURED_EVERY_MS = 15_000;

/** How much the app keeps for a while on this device, measured again and again while somebody sees it. */
function CacheUsage({ isCleaning }: { isCleaning: boolean }) {
  useLanguage();
  /** Nothing before it was measured, null when it can't be. */
  const [bytes, setBytes] = useState<number | null>();
  useEffect(() => {
    if (isCleaning) return;
    let isLatest = true;
    const measure = async () => {
      if (appState.current !== 'active') return;
      const measured = await temporaryDirectoryBytes(files.cache).catch(() => null);
      if (isLatest) setBytes(measured);
    };
    void measure();
    const timer = setInterval(measure, MEASURED_EVERY_MS);
    const unwatch = appState.watch(() => void measure());
    return () => {
      isLatest = false;
      clearInterval(timer);
      unwatch();
    };
  }, [isCleaning]);
  const text = () => {
    if (bytes === undefined) return t('Проверяем…');
    return bytes === null ? t('Размер кэша недоступен') : t('Занято кэшем: {0}', [fileSize(bytes)]);
  };
  return (
    <SectionText accessibilityLiveRegion="polite" style={g.body}>
      {text()}
    </SectionText>
  );
}

/** Gives back the room of temporary files that nothing needs now. */
export function CacheCard() {
  useLanguage();
  useThemePreference();
  const [spare, setSpare] = useState<Awaited<ReturnType<typeof spareTemporaryCache>>>();
  const [message, setMessage] = useState('');
  const { isBusy, run } = useTask();
  const ask = () =>
    void run(async () => {
      const found = await spareTemporaryCache();
      if (found.bytes > 0) setSpare(found);
      else setMessage('Лишнего кэша нет. Личные данные сохранены.');
    }, setMessage);
  const clean = () =>
    void run(async () => {
      await spare?.remove();
      setSpare(undefined);
      setMessage('Временные файлы очищены. Личные данные сохранены.');
    }, setMessage);
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Очистка кэша')}
      </SectionText>
      <CacheUsage isCleaning={isBusy} />
      {spare ? (
        <>
          <SectionText style={g.body}>
            {t('Удалить с этого устройства временные файлы, {0}? Чаты и всё, что в них, останутся.', [
              fileSize(spare.bytes),
            ])}
          </SectionText>
          <Button compact disabled={isBusy} onPress={clean}>
            {t('Подтвердить очистку')}
          </Button>
          <Button compact secondary disabled={isBusy} onPress={() => setSpare(undefined)}>
            {t('Отмена')}
          </Button>
        </>
      ) : (
        <Button compact secondary disabled={isBusy} onPress={ask}>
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
