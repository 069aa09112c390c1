/*
 * Shows the steps for putting the icon of the browser app on the home screen, for one kind of
 * device at a time. The device is guessed once from the browser, and the two buttons can overrule
 * the guess; the chosen key then selects the list in `installSteps`.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { installSteps } from './texts/install-steps';

/** Only browsers tell what they run on. */
const ownDevice = () => (/android/i.test(globalThis.navigator?.userAgent ?? '') ? 'android' : 'apple');

/** How the app for browsers gets its icon on the home screen of a phone. */
export function InstallGuide() {
  // The function itself is handed over, so React calls it for the first render only and a later
  // choice is not overwritten. A user agent with “Android” in any case gives `android`; everything
  // else, a computer or a missing user agent included, starts with `apple`.
  const [device, setDevice] = useState<keyof typeof installSteps>(ownDevice);
  // The button of the chosen device is the one that is not `secondary`. Each step serves as its
  // own key, so a list must not contain the same text twice; the number shown is the index plus
  // one.
  return (
    <>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Значок на главном экране')}
      </SectionText>
      <SectionText style={g.body}>{t('Инструкция уже в приложении. Выберите своё устройство.')}</SectionText>
      <Button secondary={device !== 'apple'} onPress={() => setDevice('apple')}>
        iPhone / iPad
      </Button>
      <Button secondary={device !== 'android'} onPress={() => setDevice('android')}>
        {t('Телефон / планшет Android')}
      </Button>
      {installSteps[device].map((step, index) => (
        <View key={step} style={g.card}>
          <SectionText style={g.step}>{`${t('ШАГ')} ${index + 1}`}</SectionText>
          <SectionText style={g.body}>{t(step)}</SectionText>
        </View>
      ))}
      <SectionText style={g.small}>
        {t('Для звонков и сообщений нужен интернет. Добавление значка не создаёт новый аккаунт.')}
      </SectionText>
    </>
  );
}
